/* Batch scripts. A line with a syntax error is skipped.
 *
 * The lexer drops blanks, so nothing tells where an operand or a variable ends: each takes as many
 * tokens as it can. */

%define api.prefix {batch_}
%define api.pure full
%define api.value.type {int}
/* A reduction in spite of a wrong token would leave the states in which errors are recovered. */
%define lr.default-reduction consistent
%param {void* lexer}
%parse-param {format_recognizer::syntax_parser::SyntaxCounts& counts}

%code requires {
#include "format_recognizer/syntax_parser/syntax_language.h"
}

%code {
int yylex(int* value, void* lexer);
static void yyerror(void*, format_recognizer::syntax_parser::SyntaxCounts&, const char*) {}
}

%token EOL JOINT PERCENT_STAR PERCENT_TILDE REDIRECTION TWO_PERCENTS

%precedence SHORTEST
%precedence CALL CLS COMMAND COMPARISON DO ELSE ENDLOCAL FOR GOTO IF IN LEVEL NEEDS_ARGUMENTS NET
            NET_WORD NOT NUMBER PAUSE PREDICATE SETLOCAL SETLOCAL_OPTION START TAKES_TEXT TEXT WORD
            '%' '&' ',' '.' '/' ':' '='

%%

script: lines | lines line;
lines: %empty | lines EOL | lines line EOL | lines skipped_line;
skipped_line: error EOL                                 { counts.errors += !$2; yyerrok; };

group: '(' sequence ')'                                 { ++counts.constructs; };
sequence
  : sequence_lines
  | sequence_lines line                                 { counts.statements += $2; }
  ;
sequence_lines
  : %empty
  | sequence_lines EOL
  | sequence_lines line EOL                             { counts.statements += $2; }
  | sequence_lines skipped_line
  ;

/* In a group or in a chain, each known command is a statement. The value of a line or a command is
 * the number of those that are not counted yet. */
line
  : command
  | command joint  /* before a comment */
  | chain                                               { $$ = 0; }
  | chain joint                                         { $$ = 0; }
  | '@'                                                 { $$ = 0; }
  | ':' label                                           { $$ = 0; }
  ;
chain
  : command joint command                               { counts.statements += $1 + $3; }
  | chain joint command                                 { counts.statements += $3; }
  ;
joint: '&' | JOINT;

label
  : name arguments                                      { ++counts.auxiliary; }
  | NUMBER arguments                                    { ++counts.auxiliary; }
  | '(' ')' WORD                                        { ++counts.markers; }
  | '(' WORD ')' WORD                                   { ++counts.markers; }
  ;

command
  : known_command                                       { $$ = 1; }
  | program arguments                                   { $$ = 0; ++counts.auxiliary; }
  | variable other_arguments                            { $$ = 0; ++counts.auxiliary; }
  | variable known_command                              { $$ = 1; ++counts.constructs; }
  | REDIRECTION operand known_command                   { $$ = 1; ++counts.constructs; }
  ;
program: WORD | NET_WORD | TEXT;

known_command
  : statement                                           { ++counts.statements; }
  | construct                                           { ++counts.constructs; }
  | group redirections
  | ENDLOCAL arguments                                  { ++counts.markers; }
  ;

construct
  : COMMAND arguments                                   { counts.markers += $1; }
  | START arguments
  | CLS arguments
  | PAUSE arguments
  | TAKES_TEXT
  | TAKES_TEXT TEXT
  | '@' command
  ;

statement
  : NEEDS_ARGUMENTS argument arguments                  { counts.markers += $1; }
  | CALL argument arguments
  | NET net_word arguments
  | SETLOCAL setlocal_options
  | GOTO
  | GOTO argument arguments                             { ++counts.markers; }
  | for_head DO command
  | if_head known_command
  | if_head group ELSE command
  /* The condition has taken the name of the program. */
  | if_head
  | if_head punctuation arguments
  ;

net_word: NET_WORD | PAUSE | START;

setlocal_options
  : %empty
  | setlocal_options SETLOCAL_OPTION                    { ++counts.markers; }
  ;

for_head: FOR for_parts IN '(' set ')'                  { ++counts.markers; };
for_parts: for_part | for_parts for_part;
for_part
  : '/' WORD                                            { ++counts.markers; }
  | piece
  | '='
  ;
set: %empty | set argument | set EOL;

if_head: IF if_switch negation condition;
if_switch: %empty | '/' WORD;
negation
  : %empty
  | NOT                                                 { ++counts.markers; }
  ;
condition
  : LEVEL NUMBER pieces %prec SHORTEST                  { ++counts.markers; }
  | LEVEL COMPARISON operand                            { ++counts.markers; }
  | piece pieces COMPARISON operand                     { ++counts.markers; }
  | '(' pieces ')' COMPARISON operand                   { ++counts.markers; }
  | PREDICATE operand                                   { ++counts.constructs; }
  ;

operand
  : piece pieces %prec SHORTEST
  | command_word pieces %prec SHORTEST
  | '(' pieces ')' pieces %prec SHORTEST
  ;
pieces: %empty | pieces piece | pieces '/';
piece: WORD | NET_WORD | NUMBER | TEXT | variable | ':' | '.';

redirections: %empty | redirection arguments | NUMBER redirection arguments;
redirection: REDIRECTION %prec SHORTEST | REDIRECTION '&';

arguments: %empty | arguments argument;
argument: other_argument | command_word | '@' | '(' arguments ')';
/* What begins no known command. */
other_arguments: %empty | other_argument arguments;
other_argument: piece | keyword | punctuation | '/' | '%' %prec SHORTEST;
punctuation: redirection | ',' | ';' | '=';

variable
  : closed_variable                                     { ++counts.markers; }
  | open_variable                                       { ++counts.constructs; }
  ;
closed_variable
  : PERCENT_STAR
  | '%' name '%'
  | '%' name ':' edit '%'
  | TWO_PERCENTS name %prec SHORTEST
  | TWO_PERCENTS name '%'
  | PERCENT_TILDE NUMBER '%'
  | PERCENT_TILDE name '%'
  ;
open_variable
  : '%' NUMBER
  | '%' name %prec SHORTEST
  | '%' name ':' edit %prec SHORTEST
  | '%' ':' edit %prec SHORTEST
  | PERCENT_TILDE NUMBER %prec SHORTEST
  | PERCENT_TILDE name %prec SHORTEST
  | PERCENT_TILDE name NUMBER
  | PERCENT_TILDE name ':' NUMBER
  ;
/* A substring or a replacement. */
edit: %empty | edit edit_piece;
edit_piece: WORD | NET_WORD | NUMBER | TEXT | ',' | '.' | '/' | ':' | '=';

name: WORD | NET_WORD | command_word | keyword;
command_word
  : CALL | CLS | COMMAND | ENDLOCAL | FOR | GOTO | IF | NEEDS_ARGUMENTS | NET | PAUSE | SETLOCAL
  | START | TAKES_TEXT
  ;
keyword: COMPARISON | DO | ELSE | IN | LEVEL | NOT | PREDICATE | SETLOCAL_OPTION;
