/* JavaScript in which every simple statement ends with its semicolon. The first syntax error ends
 * the parse. As nothing is built, operators need no precedence. */

%define api.prefix {javascript_}
%define api.pure full
%define api.value.type {int}
%param {void* lexer}
%parse-param {format_recognizer::syntax_parser::SyntaxCounts& counts}

%code requires {
#include "format_recognizer/syntax_parser/syntax_language.h"
}

%code {
int yylex(int* value, void* lexer);
static void yyerror(void*, format_recognizer::syntax_parser::SyntaxCounts&, const char*) {}
}

%token CASE CATCH DEBUGGER DEFAULT DO FINALLY FOR FUNCTION IF IN JUMP NEW RETURN SWITCH THROW TRY
%token VAR WHILE WITH
%token CONSTANT NAME NUMBER STRING
%token PREFIX STEP INFIX UPDATE

%precedence WITHOUT_ELSE
%precedence ELSE

%%

elements
  : %empty
  | elements statement                                              { ++counts.statements; }
  ;

function: FUNCTION optional_name '(' parameters ')' body            { ++counts.markers; };
parameters: %empty | names;
names: NAME | names ',' NAME;
optional_name: %empty | NAME;
body: '{' elements '}';

statement
  : block
  | function
  | VAR declarations ';'
  | ';'
  | leading_expression ';'
  | NAME ':' statement
  | THROW expression ';'
  | DEBUGGER ';'
  | control                                                         { ++counts.constructs; }
  ;

control
  : IF condition statement %prec WITHOUT_ELSE
  | IF condition statement ELSE statement
  | DO statement WHILE condition ';'
  | WHILE condition statement
  | FOR '(' loop ')' statement
  | JUMP optional_name ';'
  | RETURN optional_expression ';'
  | WITH condition statement
  | SWITCH condition '{' clauses '}'
  | TRY block catch
  | TRY block FINALLY block
  | TRY block catch FINALLY block
  ;

block: '{' statements '}';
statements: %empty | statements statement;
condition: '(' expression ')';
catch: CATCH '(' NAME ')' block;

clauses
  : %empty
  | clauses CASE expression ':' statements                          { ++counts.constructs; }
  | clauses DEFAULT ':' statements                                  { ++counts.constructs; }
  ;

loop
  : loop_start ';' optional_expression ';' optional_expression
  | reference IN expression
  | VAR loop_declaration IN expression
  ;
loop_start: %empty | loop_expression | VAR loop_declarations;

declarations: declaration | declarations ',' declaration;
declaration: NAME | NAME '=' assignment;

optional_expression: %empty | expression;
expression: assignment | expression ',' assignment;
assignment: operation | operation '?' assignment ':' assignment | reference assign assignment;
assign: '=' | UPDATE;
operation: operand | operation infix operand | operation IN operand;
infix: INFIX | '+' | '-' | '/';
operand: reference | reference STEP | prefix operand;
prefix: PREFIX | STEP | '+' | '-';
reference: primary suffixes | NEW reference;
suffixes: %empty | suffixes suffix;
suffix: '.' NAME | '[' expression ']' | '(' ')' | '(' expression ')';
primary: leading_primary | object | function;

leading_primary
  : CONSTANT
  | NAME
  | NUMBER
  | STRING
  | '(' expression ')'
  | '[' items ']'
  /* The lexer can't know a regular expression: whatever it makes of one is skipped. */
  | '/' error '/' optional_name                                     { yyerrok; }
  ;

items: item | items ',' item;
item: %empty | assignment;

object: '{' '}' | '{' properties '}' | '{' properties ',' '}';
properties
  : property                                                        { ++counts.markers; }
  | properties ',' property                                         { ++counts.markers; }
  ;
property: property_name ':' assignment | NAME property_name '(' optional_name ')' body;
property_name: NAME | STRING | NUMBER;

/* The expression of a statement does not begin with an object or a function. */
leading_expression: leading_assignment | leading_expression ',' assignment;
leading_assignment
  : leading_operation
  | leading_operation '?' assignment ':' assignment
  | leading_reference assign assignment
  ;
leading_operation: leading_operand | leading_operation infix operand | leading_operation IN operand;
leading_operand: leading_reference | leading_reference STEP | prefix operand;
leading_reference: leading_primary suffixes | NEW reference;

/* In the head of a loop "in" is no operator. */
loop_expression: loop_assignment | loop_expression ',' loop_assignment;
loop_assignment
  : loop_operation
  | loop_operation '?' assignment ':' loop_assignment
  | reference assign loop_assignment
  ;
loop_operation: operand | loop_operation infix operand;
loop_declarations: loop_declaration | loop_declarations ',' loop_declaration;
loop_declaration: NAME | NAME '=' loop_assignment;
