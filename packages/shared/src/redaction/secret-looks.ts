// Whether a text looks like a secret, where no name or known prefix says so.

/** What comes in a secret's place. */
export type Hide = (secret: string) => string;

const PLAIN_WORDS = /^[\p{L}\p{M}]+(?:[ _-][\p{L}\p{M}]+)*$/u;
export const PLAIN_PATH = /^(?:[a-z]:[\\/]|[/\\]|~[\\/]|\.{1,2}[\\/])/i;

/** Whether a value could be a credential, unlike words, numbers, paths and plain addresses. */
export function isCredentialLike(value: string): boolean {
  if (PLAIN_WORDS.test(value) || Number.isFinite(Number(value))) return false;
  // Without the slashes it may as well be a name and a password.
  if (/^[a-z][a-z0-9+.-]*:\/\//i.test(value) && URL.canParse(value)) {
    const { username, password } = new URL(value);
    return username !== "" || password !== "";
  }
  return !PLAIN_PATH.test(value);
}

/** How names end that mean a credential often, and just as often something else: a piece of a pattern. */
export const DOUBTFUL_NAME = "(?:key|auth|sig|pwd|pass)";
const DOUBTFUL = new RegExp(`${DOUBTFUL_NAME}$`, "i");
const PASSWORD = /(?:pwd|pass)$/i;

const UUID = /[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}/gi;
const FILE_ENDING = /\.[a-z]\w{1,4}$/;

/** Whether a doubtful name stands for a secret: its value mixes letters and digits, and is no id or file. */
export function isSecretBehind(name: string, value: string): boolean {
  if (!DOUBTFUL.test(name)) return false;
  const bare = value.replace(/^\\*["']|\\*["']$/g, "");
  if (!/\d/.test(bare) || !/[a-z]/i.test(bare) || FILE_ENDING.test(bare)) return false;
  const isPassword = PASSWORD.test(name);
  const isId = /key$/i.test(name) && bare.replace(UUID, "") === "";
  return (isPassword || bare.length >= 8) && !isId && isCredentialLike(bare);
}

/** A word that is long enough for a key, with the parts that its maker joined. */
const LONG_WORD = /[A-Za-z0-9](?:[\w-]|[.~$|](?=\w)){19,}(?:[+/=]+[\w-]*)*/g;
/** Prefixes of what helps to find a fault: digests and ids. */
const READABLE =
  /^(?:sha\d*|md5|digest|hash|rev|commit|build|integrity|id|req|request|msg|prt|toolu|call|chatcmpl|resp|run|task|thread|ses|session|event|trace|span|container|file)[-_.]/i;
const BEHIND_PREFIX = /^[A-Za-z][A-Za-z0-9]{0,11}[-_.~$|](.{20,})$/s;
/** Builds put a digest into the names of such files, by which an error tells where it arose. */
const PROGRAM_FILE = /\.(?:[cm]?[jt]sx?|css|map|wasm|node|py)$/;
/** Where letters and digits, or small and capital letters, change as they do not in names that people make. */
const CHANGE = /[A-Za-z](?=\d)|\d(?=[A-Za-z])|[a-z](?=[A-Z](?![a-z]))/g;

/**
 * Replaces what looks drawn at random: 20 characters or more behind a short prefix, or a longer word of small letters,
 * capital letters and digits. Plain digests and ids, versions and names of files are neither. `onlySure`: without a prefix it
 * may as well be a piece of a picture.
 */
export const replaceRandomWords = (text: string, hide: Hide, onlySure: boolean): string =>
  text.replace(LONG_WORD, (word: string, at: number) => {
    // The letter of an escaped line break or tab belongs to the escape.
    const letter = text[at - 1] === "\\" && /^[nrt]/.test(word) ? word.slice(0, 1) : "";
    if (PROGRAM_FILE.test(word)) return word;
    const [ending = ""] = FILE_ENDING.exec(word) ?? [];
    const name = word.slice(letter.length, word.length - ending.length);
    return isRandom(name, onlySure) ? letter + hide(name) + ending : word;
  });

function isRandom(word: string, onlySure: boolean): boolean {
  if (READABLE.test(word)) return false;
  const rest = word.replace(UUID, "");
  const body = BEHIND_PREFIX.exec(rest)?.[1];
  if (body !== undefined && (onlySure ? isMixed(body, 20, 4) : isMixed(body, 17, 7))) return true;
  return !onlySure && /[a-z]/.test(rest) && /[A-Z]/.test(rest) && isMixed(rest, 24, 5);
}

/** Whether the parts that mix their characters are long enough together, and change at least once in `pace` of them. */
function isMixed(text: string, minLength: number, pace: number): boolean {
  let length = 0;
  let changes = 0;
  for (const [part] of text.matchAll(/[A-Za-z0-9]+/g)) {
    const count = part.match(CHANGE)?.length ?? 0;
    if (count === 0) continue;
    length += part.length;
    changes += count;
  }
  return length >= minLength && changes * pace >= length && changes >= 4;
}
