// Short ways to call storages in tests.
#pragma once

#include <cstdint>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include <gtest/gtest.h>

#include <oxu/serialization/storage.h>

using Storage = oxu::ObjectPtr<oxu::IStorage>;

template <class T>
oxu::result_t Set(const Storage& node, const char* name, T value) {
  const oxu::variant_t variant(std::move(value));
  return node->SetValue(name, &variant, nullptr);
}

inline oxu::result_t Remove(const Storage& node, const char* name) {
  const oxu::variant_t empty{};
  return node->SetValue(name, &empty, nullptr);
}

// The value as a T; a T() with a failure when it can't be read.
template <class T>
T Get(const Storage& node, const char* name) {
  oxu::variant_t value{T()};
  EXPECT_EQ(node->GetValue(name, &value, nullptr), oxu::sOk) << name;
  return *value.get_if<T>();
}

inline Storage Add(const Storage& node, const char* name) {
  Storage child;
  EXPECT_EQ(node->AddNode(name, child.Ref()), oxu::sOk) << name;
  return child;
}

template <class NameOrIndex>
Storage Child(const Storage& node, NameOrIndex which) {
  Storage child;
  EXPECT_EQ(node->GetNode(which, child.Ref()), oxu::sOk) << which;
  return child;
}

// Calls an operation that hands out a name twice, as callers do.
template <class Operation>
std::string NameFrom(Operation operation) {
  std::uint32_t size = 0;
  EXPECT_EQ(operation(nullptr, &size), oxu::sOk);
  std::string name(size, '?');
  EXPECT_EQ(operation(name.data(), &size), oxu::sOk);
  EXPECT_EQ(size + 1, name.size());
  EXPECT_EQ(name[size], '\0');
  name.resize(size);
  return name;
}

inline std::string NameOf(const Storage& node) {
  return NameFrom([&](char* buffer, std::uint32_t* size) { return node->GetName(buffer, size); });
}

template <class Count, class Name>
std::string AllNames(const Storage& node, Count get_count, Name get_name) {
  std::uint32_t count = 0;
  EXPECT_EQ((node.get()->*get_count)(&count), oxu::sOk);
  std::string names;
  for (std::uint32_t index = 0; index < count; ++index) {
    names += NameFrom([&](char* buffer, std::uint32_t* size) {
      return (node.get()->*get_name)(index, buffer, size);
    });
    names += ' ';
  }
  return names;
}

// The names of all children, or of all values, with a blank after each.
inline std::string NodeNames(const Storage& node) {
  return AllNames(node, &oxu::IStorage::GetNodesCount, &oxu::IStorage::GetNodeName);
}
inline std::string ValueNames(const Storage& node) {
  return AllNames(node, &oxu::IStorage::GetValuesCount, &oxu::IStorage::GetValueName);
}

// Removes a node while a second object stands for its parent.
inline void RemoveThroughAnotherObject(const Storage& root) {
  const Storage parent = Add(root, "parent");
  const Storage removed = Add(parent, "removed");
  const Storage kept = Add(parent, "kept");
  Set(kept, "value", 5);
  EXPECT_EQ(Child(root, "parent")->RemoveNode("removed"), oxu::sOk);
  EXPECT_TRUE(oxu::Failed(Set(removed, "value", 6)));
  EXPECT_EQ(Get<int>(kept, "value"), 5);
  EXPECT_EQ(root->RemoveNode("parent"), oxu::sOk);
  EXPECT_TRUE(oxu::Failed(Set(kept, "value", 6)));
}

// Adds, reads and removes nodes of one storage on several threads.
inline void UseOnManyThreads(const Storage& root) {
  std::vector<std::thread> threads;
  for (int thread = 0; thread < 4; ++thread) {
    threads.emplace_back([&root, name = "n" + std::to_string(thread)] {
      for (int round = 0; round < 100; ++round) {
        Set(Add(root, name.c_str()), "round", round);
        EXPECT_EQ(Get<int>(Child(root, name.c_str()), "round"), round);
        EXPECT_EQ(root->RemoveNode(name.c_str()), oxu::sOk);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(NodeNames(root), "");
}
