/* VBScript. A statement with a syntax error is skipped to the end of its line. As nothing is built,
 * operators need no precedence. */

%define api.prefix {vbscript_}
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

// The value of an expression.
enum { kOther, kNew, kGetRef };
}

%token ACCESSOR CALL CASE CLASS CONST DEFAULT DIM DO EACH ELSEIF ERASE ERROR EVAL EXECUTE
%token EXECUTEGLOBAL EXIT EXPLICIT FOR FUNCTION GETREF GOTO IF IN LOOP NEW NEXT NOTHING ON OPTION
%token PASSING PRESERVE PROPERTY RANDOMIZE REDIM RESUME SELECT SET STEP STOP SUB THEN TO UNTIL
%token VISIBILITY WEND WHILE WITH
%token NAME NUMBER LITERAL NOT INFIX EOL

/* Both belong to the nearest If of their line. */
%precedence SHORTEST
%precedence ELSE END

%%

script
  : top
  | top statement
  | top line_if                                             { counts.statements += $1; }
  ;

/* Its value is 1 once there has been a statement: an If of one line does not count as the first. */
top
  : %empty                                                  { $$ = 0; }
  | top separator
  | top statement separator                                 { $$ = 1; }
  | top line_if EOL                                         { $$ = 1; counts.statements += $1; }
  | top skipped_line
  ;

body
  : %empty
  | body separator
  | body statement separator
  | body line_if EOL                                        { ++counts.statements; }
  | body skipped_line
  ;

separator: EOL | ':';
skipped_line: error EOL                                     { ++counts.errors; yyerrok; };

statement
  : plain_statement                                         { ++counts.statements; }
  | typical_statement {
      ++counts.statements;
      ++counts.markers;
    }
  | action                                                  { ++counts.auxiliary; }
  | OPTION EXPLICIT                                         { ++counts.markers; }
  ;

plain_statement
  : VISIBILITY variables
  | CONST constants
  | VISIBILITY CONST constants
  | ERASE expressions
  | EXECUTE expression
  | EVAL expression
  | EXIT exit_target
  | do_head separator body loop_tail
  | for_head separator body NEXT optional_name              { ++counts.constructs; }
  ;

typical_statement
  : DIM variables
  | REDIM variables
  | REDIM PRESERVE variables
  | EXECUTEGLOBAL expression
  | ON ERROR RESUME NEXT
  | ON ERROR GOTO NUMBER
  | if_head EOL body branches END IF
  | select_head separator body cases END SELECT
  | WHILE expression separator body WEND
  | WITH expression separator body END WITH
  | CLASS NAME separator body END CLASS
  | sub_head procedure END SUB
  | function_head procedure END FUNCTION
  | property_head procedure END PROPERTY
  ;

action
  : call
  | CALL reference                                          { ++counts.markers; }
  | reference '=' expression {
      counts.markers += $3 == kGetRef;
      counts.constructs += $3 == kNew;
    }
  | SET reference '=' expression {
      counts.markers += $4 == kGetRef;
      counts.constructs += $4 != kGetRef;
    }
  | RANDOMIZE optional_expression                           { ++counts.constructs; }
  | STOP
  ;

/* A parenthesis behind the name may belong to it, or open the first argument. */
call
  : reference
  | reference bare_expression more_arguments
  | indexed ',' arguments
  | indexed INFIX expression more_arguments
  ;

variables: variable | variables ',' variable;
variable: NAME | NAME '(' ')' | NAME '(' expressions ')';
constants: NAME '=' expression | constants ',' NAME '=' expression;
exit_target: DO | FOR | FUNCTION | PROPERTY | SUB;
optional_name: %empty | NAME;

if_head: IF expression THEN                                 { ++counts.constructs; };
else: ELSE                                                  { ++counts.constructs; };
else_if: ELSEIF expression THEN                             { ++counts.markers; };
branches: %empty | else body | else_if body branches;

line_if: if_head line line_end_if | if_head line else line line_end_if;
line_end_if
  : %empty %prec SHORTEST
  | END IF                                                  { ++counts.markers; }
  ;
line
  : statement
  | statement ':'
  | statement ':' line
  | ':' line
  | line_if                                                 { ++counts.statements; }
  ;

select_head: SELECT CASE expression                         { ++counts.constructs; };
cases: %empty | cases case_head body;
case_head
  : CASE expressions separator
  | CASE ELSE                                               { ++counts.constructs; }
  ;

do_head
  : DO
  | DO loop_condition                                       { ++counts.constructs; }
  ;
loop_tail
  : LOOP                                                    { ++counts.constructs; }
  | LOOP loop_condition                                     { ++counts.constructs; }
  ;
loop_condition: WHILE expression | UNTIL expression;

for_head: FOR for_range                                     { ++counts.constructs; };
for_range
  : EACH NAME IN expression
  | NAME '=' expression TO expression
  | NAME '=' expression TO expression STEP expression
  ;

sub_head: visibility SUB signature                          { ++counts.markers; };
function_head: visibility FUNCTION signature                { ++counts.constructs; };
property_head: visibility PROPERTY accessor signature       { ++counts.markers; };
visibility: %empty | VISIBILITY | VISIBILITY DEFAULT;
accessor: ACCESSOR | SET;
signature: NAME | NAME '(' ')' | NAME '(' parameters ')';
parameters: parameter | parameters ',' parameter;
parameter: passing NAME | passing NAME '(' ')';
passing
  : %empty
  | PASSING                                                 { ++counts.markers; }
  ;
procedure: body | body statement;

expressions: expression | expressions ',' expression;
arguments: optional_expression more_arguments;
more_arguments: %empty | more_arguments ',' optional_expression;
optional_expression: %empty | expression;

expression
  : operand
  | expression infix operand                                { $$ = kOther; }
  ;
infix: INFIX | '+' | '-' | '=';
operand
  : bare_operand
  | '.' member suffixes                                     { $$ = kOther; }
  | '(' expression ')' suffixes                             { $$ = kOther; }
  ;

/* What can't be taken for the continuation of a name before it. */
bare_expression: bare_operand | bare_expression infix operand;
bare_operand
  : NEW NAME                                                { $$ = kNew; }
  | GETREF operand                                          { $$ = kGetRef; }
  | value                                                   { $$ = kOther; }
  ;
value
  : NAME suffixes
  | EVAL '(' expression ')' suffixes
  | NUMBER
  | NUMBER '.' NUMBER
  | LITERAL
  | NOTHING
  | NOT operand
  | '-' operand
  | '+' operand
  ;
suffixes: %empty | suffixes '.' member | suffixes '(' arguments ')';

reference: NAME | '.' member | reference '.' member | indexed;
indexed: reference '(' arguments ')';

/* Objects reserve no words. */
member
  : NAME | ACCESSOR | CALL | CASE | CLASS | CONST | DEFAULT | DIM | DO | EACH | ELSE | ELSEIF | END
  | ERASE | ERROR | EVAL | EXECUTE | EXECUTEGLOBAL | EXIT | EXPLICIT | FOR | FUNCTION | GETREF
  | GOTO | IF | IN | LOOP | NEW | NEXT | NOTHING | ON | OPTION | PASSING | PRESERVE | PROPERTY
  | RANDOMIZE | REDIM | RESUME | SELECT | SET | STEP | STOP | SUB | THEN | TO | UNTIL | VISIBILITY
  | WEND | WHILE | WITH
  ;
