// Scripts of sed, awk and jq that only work on the text which they are given. All that is not known of these languages may
// lead to files, programs or the environment.

/** Whether a script consists of such parts, one after the other. */
function isMadeOf(part: RegExp, script: string): boolean {
  part.lastIndex = 0;
  // Where nothing fits it begins anew.
  while (part.lastIndex < script.length) if (!part.test(script)) return false;
  return true;
}

// Programs by the name of sed differ: what is a text to one of them and a command to another is no part of this.
const LETTER = String.raw`(?:\[:[a-z]+:\]|\\[^\]\n]|[^\][\\\nEND])`;
const SET = String.raw`\[\^?(?:\]${LETTER}*|${LETTER}+)\]`;
/** What stands between two delimiters: to be looked for, or to be put there. */
const SOUGHT = String.raw`(?:\\[^\n]|${SET}|[^[\\\nEND])*`;
const PUT = String.raw`(?:\\[\s\S]|[^\\\nEND])*`;
const DELIMITERS = [..."/|#,:@!%~+_"];
const within = (parts: (end: string) => string): string => DELIMITERS.map(parts).join("|");
const upTo = (part: string, end: string): string => `${part.replaceAll("END", end)}[${end}]`;

const SEARCH = `(?:/${upTo(SOUGHT, "/")}|\\\\(?:${within((end) => `[${end}]${upTo(SOUGHT, end)}`)}))I?`;
const LINE = String.raw`(?:\d+(?:~\d+)?|\$|${SEARCH})`;
const LINES = String.raw`(?:${LINE}(?:[ \t]*,[ \t]*(?:[+~]\d+|${LINE}))?[ \t]*)?(?:![ \t]*)?`;

const COMMANDS = [
  "[=dDFgGhHnNpPxz]",
  String.raw`[lqQ][ \t]*\d*`,
  `s(?:${within((end) => `[${end}]${upTo(SOUGHT, end)}${upTo(PUT, end)}`)})[gIiMmp\\d]*`,
  `y(?:${within((end) => `[${end}]${upTo(PUT, end)}${upTo(PUT, end)}`)})`,
  "\\}",
];
/** To some a label goes on up to the next space. */
const ENDS_LABEL = String.raw`(?=\}*[ \t]*(?:[;\n]|$))`;
const SED_PARTS = [
  String.raw`[ \t\n;]+`,
  String.raw`#[^\n]*`,
  String.raw`:[ \t]*\w+(?=[ \t]*(?:[;\n]|$))`,
  String.raw`${LINES}[btT][ \t]*\w*${ENDS_LABEL}`,
  String.raw`${LINES}\{`,
  // What is added ends with its line.
  String.raw`${LINES}[aic][ \t]*(?=\S)(?:\\[\s\S]|[^\\\n])*(?:\\$)?(?=\n|$)`,
  String.raw`${LINES}(?:${COMMANDS.join("|")})[ \t]*(?=[;\n}#]|$)`,
];
const SED_PART = new RegExp(SED_PARTS.join("|"), "y");

export const isPlainSed = (script: string): boolean => isMadeOf(SED_PART, script);

const anyOf = (list: string): string => `(?:${list.trim().split(/\s+/).join("|")})(?!\\w)`;

const AWK_CALLS =
  anyOf(`if while for switch print printf return exit in and or xor compl lshift rshift length substr index
  split sub gsub gensub match sprintf tolower toupper int sqrt exp log sin cos atan2 rand srand strftime systime mktime
  asort asorti strtonum`);
const AWK_VARIABLES = anyOf(
  "BEGIN END NR NF FNR FS OFS RS ORS FILENAME SUBSEP RSTART RLENGTH OFMT CONVFMT IGNORECASE FIELDWIDTHS FPAT RT",
);
/** Where a text begins and ends there is hard to tell, so all counts as if it stood outside of one. */
const MIGHTY_AWK = new RegExp(
  [
    String.raw`[|@]|getline|[^\P{Cc}\n\t]`,
    String.raw`(?<!\w)(?!${AWK_CALLS})\w+\s*\(`,
    // Such as the arguments and the environment, unless it is all of a text.
    String.raw`(?<!\w)(?!${AWK_VARIABLES})(?!(?<=")\w+"|(?<=/\^?)\w+\$?/)[A-Z]{2}`,
  ].join("|"),
  "u",
);

export function isPlainAwk(script: string): boolean {
  // It writes behind ">", but compares before anything is printed.
  const prints = script.indexOf("print");
  // A line that ends with a "\" goes on in the next one.
  const joined = script.replace(/\\\s+/g, " ").replaceAll("||", " ");
  return !(prints >= 0 && script.includes(">", prints)) && !MIGHTY_AWK.test(joined);
}

const JQ_WORDS =
  anyOf(`if then elif else end and or not reduce foreach as try catch null true false empty error length
  utf8bytelength keys keys_unsorted values has in contains inside startswith endswith ltrimstr rtrimstr split join ascii_downcase
  ascii_upcase tostring tonumber type map map_values select recurse to_entries from_entries with_entries add any all min max
  min_by max_by sort sort_by group_by unique unique_by reverse flatten range floor ceil round sqrt test match capture scan
  splits sub gsub first last nth limit until while path paths leaf_paths del getpath setpath delpaths index rindex indices
  tojson fromjson todate fromdate now strftime strptime mktime gmtime input inputs arrays objects strings numbers booleans
  nulls scalars iterables isempty walk transpose explode implode`);
const JQ_PART = new RegExp(
  [
    String.raw`[\s\[\](){},:;|?/<>=!+*%-]`,
    // What is put into a text is code, too.
    String.raw`"(?:[^"\\]|\\[^(]|\\\(\.[\w.]*\))*"`,
    String.raw`\.\.|\.(?:[a-z_]\w*)?`,
    String.raw`\d+(?!\w)`,
    String.raw`@\w+`,
    String.raw`\$(?!ENV|__)\w+`,
    // A member's name, or where a slice begins.
    String.raw`(?!(?:env|modulemeta)(?!\w))\w+(?=\s*:)`,
    JQ_WORDS,
  ].join("|"),
  "iy",
);

export const isPlainJq = (filter: string): boolean => isMadeOf(JQ_PART, filter);
