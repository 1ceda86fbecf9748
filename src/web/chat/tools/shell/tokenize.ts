// Splits a command line into simple commands without running anything. It follows quotes, escapes, pipes and
// redirects. Whatever only a shell could work out (substitutions, script blocks, ...) marks the line as complex.

export interface ShellRedirect {
  /** With the file descriptor in front of it: ">", "2>>", "&>", "2>&1". */
  readonly op: string;
  /** Null for an operator that names a descriptor itself. */
  readonly target: string | null;
}

interface ShellCommand {
  /** Without quotes, escapes resolved. */
  readonly words: readonly string[];
  readonly redirects: readonly ShellRedirect[];
  /** Whether it reads what the command before it writes. */
  readonly piped: boolean;
}

interface ParsedCommandLine {
  readonly commands: readonly ShellCommand[];
  readonly complex: boolean;
}

interface ShellParseState {
  readonly source: string;
  readonly powershell: boolean;
  position: number;
  readonly commands: ShellCommand[];
  complex: boolean;
  /** A "(" stood outside quotes: "<<" may then shift bits. */
  grouped: boolean;
  words: string[];
  redirects: ShellRedirect[];
  piped: boolean;
  /** A redirect operator that waits for its target. */
  pending: string | null;
  /** The ends of the here-documents that begin on the next line. */
  hereDocumentEnds: string[];
  text: string;
  /** A word has begun, if only with empty quotes. */
  inWord: boolean;
  /** A part of the word is quoted or escaped. */
  quoted: boolean;
}

/** `powershell` chooses its rules over those of bash and its kin. */
export function tokenizeShellCommand(line: string, powershell: boolean): ParsedCommandLine {
  const state: ShellParseState = {
    source: line.replaceAll("\r\n", "\n"),
    powershell,
    position: 0,
    commands: [],
    complex: false,
    grouped: false,
    words: [],
    redirects: [],
    piped: false,
    pending: null,
    hereDocumentEnds: [],
    text: "",
    inWord: false,
    quoted: false,
  };
  while (state.position < state.source.length) scanShellWordChar(state);
  endCommand(state, false);
  return { commands: state.commands, complex: state.complex };
}

function scanShellWordChar(state: ShellParseState): void {
  const { powershell } = state;
  const character = peek(state);
  if (character === (powershell ? "`" : "\\")) {
    const escaped = peek(state, 1);
    state.position += 2;
    // An escaped line break joins two lines.
    if (escaped === "\n") return;
    add(state, escaped);
    state.quoted = true;
    return;
  }
  if (character === "#" && !state.inWord) {
    const end = state.source.indexOf("\n", state.position);
    state.position = end === -1 ? state.source.length : end;
    return;
  }
  if (character === "&" || character === "|") {
    scanControlOperator(state);
    return;
  }
  if (character === "<" || character === ">") {
    const isDescriptor = state.pending === null && !state.quoted && /^(?:\d+|\*)$/.test(state.text);
    const descriptor = isDescriptor ? state.text : "";
    if (isDescriptor) resetWord(state);
    else endWord(state);
    scanShellOperator(state, descriptor);
    return;
  }

  state.position += 1;
  switch (character) {
    case "\n":
      endCommand(state, false);
      skipHereDocuments(state);
      break;
    case ";":
      endCommand(state, false);
      break;
    case "'":
      scanSingleQuoted(state);
      break;
    case '"':
      scanDoubleQuoted(state);
      break;
    case "(":
    case ")":
      state.grouped = true;
      state.complex = true;
      break;
    case "`":
      state.complex = true;
      break;
    case "$":
      if (worksOutMore(state)) state.complex = true;
      add(state, character);
      break;
    default:
      // To bash any other space is part of a word, behind which "#" begins no comment.
      if ((powershell ? /\s/ : /[ \t]/).test(character)) {
        endWord(state);
        break;
      }
      // "{a,b}" stands for several words.
      if (powershell ? /[{}]/.test(character) : character === "," && /(?<!\$)\{/.test(state.text))
        state.complex = true;
      add(state, character);
  }
}

function scanSingleQuoted(state: ShellParseState): void {
  beginQuoted(state);
  for (;;) {
    const end = state.source.indexOf("'", state.position);
    add(state, state.source.slice(state.position, end === -1 ? undefined : end));
    if (end === -1) {
      state.position = state.source.length;
      state.complex = true;
      return;
    }
    state.position = end + 1;
    if (!state.powershell || peek(state) !== "'") return;
    add(state, "'");
    state.position += 1;
  }
}

const BASH_DOUBLE_QUOTE_ESCAPES: ReadonlySet<string> = new Set(['"', "\\", "$", "`"]);

function scanDoubleQuoted(state: ShellParseState): void {
  beginQuoted(state);
  const { source, powershell } = state;
  while (state.position < source.length) {
    const character = peek(state);
    const next = peek(state, 1);
    const escapes = powershell
      ? character === "`" && next !== ""
      : character === "\\" && BASH_DOUBLE_QUOTE_ESCAPES.has(next);
    if (escapes) {
      add(state, next);
      state.position += 2;
      continue;
    }
    state.position += 1;
    if (character === '"') return;
    if ((character === "`" && !powershell) || (character === "$" && worksOutMore(state)))
      state.complex = true;
    add(state, character);
  }
  state.complex = true;
}

/** Behind a "$": whether more follows than the name of a variable, such as a command or a change of its value. */
function worksOutMore({ source, position }: ShellParseState): boolean {
  MORE_THAN_A_NAME.lastIndex = position;
  return MORE_THAN_A_NAME.test(source);
}
const MORE_THAN_A_NAME = /\(|\{(?!\w+\})/y;

function beginQuoted(state: ShellParseState): void {
  state.inWord = true;
  state.quoted = true;
}

/** At "&" or "|". */
function scanControlOperator(state: ShellParseState): void {
  const character = peek(state);
  const next = peek(state, 1);
  state.position += 1;
  if (next === character) {
    state.position += 1;
    endCommand(state, false);
  } else if (character === "|") {
    if (next === "&" && !state.powershell) state.position += 1;
    endCommand(state, true);
  } else if (state.powershell) {
    // Calls the program that the next word names.
    endWord(state);
  } else if (next === ">") {
    endWord(state);
    scanShellOperator(state, "&");
  } else {
    endCommand(state, false);
  }
}

/** A whole word: ">&1a" writes to a file of that name. */
const DESCRIPTOR = /(?:\d+|-)(?=[ \t\n;&|<>()]|$)/y;

/** At "<" or ">". */
function scanShellOperator(state: ShellParseState, descriptor: string): void {
  const character = peek(state);
  const next = peek(state, 1);
  if (next === "(") {
    state.complex = true;
    state.position += 2;
    return;
  }
  if (character === "<" && next === "<") {
    scanHereDocument(state);
    return;
  }
  if (next === "&") {
    DESCRIPTOR.lastIndex = state.position + 2;
    const namedDescriptor = DESCRIPTOR.exec(state.source)?.[0];
    const op = `${descriptor}${character}&`;
    state.position += 2 + (namedDescriptor?.length ?? 0);
    if (namedDescriptor === undefined) state.pending = op;
    else state.redirects.push({ op: op + namedDescriptor, target: null });
    return;
  }
  const isLonger = character === ">" && (next === ">" || next === "|");
  state.pending = descriptor + character + (isLonger ? next : "");
  state.position += isLonger ? 2 : 1;
}

/** At "<<". The word after it is no file: it ends the text that follows, or is (after "<<<") the text itself. */
function scanHereDocument(state: ShellParseState): void {
  state.complex = true;
  state.position += 2;
  if (state.powershell) return;
  const isText = peek(state) === "<";
  if (isText || peek(state) === "-") state.position += 1;
  state.pending = isText ? "<<<" : "<<";
}

/** The lines of a here-document are input, not commands. */
function skipHereDocuments(state: ShellParseState): void {
  for (const end of state.hereDocumentEnds) {
    while (state.position < state.source.length) {
      const lineEnd = state.source.indexOf("\n", state.position);
      const line = state.source.slice(state.position, lineEnd === -1 ? undefined : lineEnd);
      state.position = lineEnd === -1 ? state.source.length : lineEnd + 1;
      if (line.trim() === end.trim()) break;
    }
  }
  state.hereDocumentEnds = [];
}

function peek(state: ShellParseState, ahead = 0): string {
  return state.source.charAt(state.position + ahead);
}

function add(state: ShellParseState, text: string): void {
  state.text += text;
  state.inWord = true;
}

function endWord(state: ShellParseState): void {
  if (!state.inWord) return;
  if (state.pending === null) {
    state.words.push(state.text);
  } else {
    if (state.pending === "<<" && !state.grouped) state.hereDocumentEnds.push(state.text);
    state.redirects.push({ op: state.pending, target: state.text });
    state.pending = null;
  }
  resetWord(state);
}

function resetWord(state: ShellParseState): void {
  state.text = "";
  state.inWord = false;
  state.quoted = false;
}

function endCommand(state: ShellParseState, pipedNext: boolean): void {
  endWord(state);
  if (state.pending !== null) {
    state.complex = true;
    state.pending = null;
  }
  const { words, redirects, piped } = state;
  if (words.length > 0 || redirects.length > 0) state.commands.push({ words, redirects, piped });
  state.words = [];
  state.redirects = [];
  state.piped = pipedNext;
}
