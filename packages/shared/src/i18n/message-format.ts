// Catalog texts are written in a small subset of the ICU message syntax: arguments, select, plural and
// selectordinal. There is no escaping: braces always mean syntax, apostrophes never do.

export type MessageNode =
  | { readonly kind: "text"; readonly value: string }
  | { readonly kind: "argument"; readonly name: string }
  | { readonly kind: ChoiceKind; readonly name: string; readonly options: readonly MessageOption[] };

interface MessageOption {
  readonly selector: string;
  readonly nodes: readonly MessageNode[];
}

type ChoiceKind = "select" | "plural" | "selectordinal";

/** Text for simple and select arguments, a number for plural and selectordinal ones. */
export type MessageArguments = Readonly<Record<string, string | number>>;

/** Where a parser stands in its text. */
interface MessageParser {
  readonly text: string;
  position: number;
}

const ARGUMENT_NAME = /^[a-z][a-zA-Z0-9]*$/;

export function parseMessage(text: string): readonly MessageNode[] {
  return parseNodes({ text, position: 0 }, "message");
}

function parseNodes(parser: MessageParser, within: "message" | "option"): readonly MessageNode[] {
  const nodes: MessageNode[] = [];
  for (;;) {
    const value = readUntil(parser, "{");
    if (value !== "") nodes.push({ kind: "text", value });
    switch (parser.text[parser.position]) {
      case "{":
        parser.position += 1;
        nodes.push(parseMessageArgument(parser));
        break;
      case "}":
        if (within === "message") fail(parser, "unbalanced }");
        return nodes;
      default:
        if (within === "option") fail(parser, "unterminated message");
        return nodes;
    }
  }
}

/** Parses one brace group; the parser stands just after its "{". */
export function parseMessageArgument(parser: MessageParser): MessageNode {
  const name = readUntil(parser, ",").trim();
  if (!ARGUMENT_NAME.test(name)) fail(parser, `bad argument name "${name}"`);
  if (parser.text[parser.position] === "}") {
    parser.position += 1;
    return { kind: "argument", name };
  }
  expect(parser, ",");
  const kind = readUntil(parser, ",").trim();
  if (kind !== "select" && kind !== "plural" && kind !== "selectordinal") {
    fail(parser, `unsupported argument type "${kind}"`);
  }
  expect(parser, ",");
  const options = parseOptions(parser);
  expect(parser, "}");
  return { kind, name, options };
}

function parseOptions(parser: MessageParser): readonly MessageOption[] {
  const options: MessageOption[] = [];
  while (parser.text[parser.position] !== "}") {
    const selector = readUntil(parser, "{").trim();
    if (selector.startsWith("offset:")) fail(parser, "unsupported plural offset");
    if (parser.text[parser.position] === "}") fail(parser, `selector "${selector}" has no body`);
    if (selector === "") fail(parser, "option without a selector");
    expect(parser, "{");
    const nodes = parseNodes(parser, "option");
    expect(parser, "}");
    options.push({ selector, nodes });
  }
  return options;
}

/** Reads up to the mark or the end of the braces, whichever comes first. */
function readUntil(parser: MessageParser, mark: string): string {
  const start = parser.position;
  const { text } = parser;
  let end = start;
  while (end < text.length && text[end] !== mark && text[end] !== "}") end += 1;
  parser.position = end;
  return text.slice(start, end);
}

function expect(parser: MessageParser, character: string): void {
  if (parser.text[parser.position] !== character) fail(parser, `expected "${character}"`);
  parser.position += 1;
}

function fail(parser: MessageParser, problem: string): never {
  throw new Error(`${problem} at ${parser.position} in: ${parser.text}`);
}

/** A text is formatted on every render but parsed once; the texts are those of the catalogs, so few. */
const parsedMessages = new Map<string, readonly MessageNode[]>();

/**
 * Formats a catalog text. `locale` chooses the plural rules, `formatLocale` how numbers are written.
 * Throws for a text that does not parse and for arguments that do not fit it.
 */
export function formatMessage(
  text: string,
  values: MessageArguments,
  locale: string,
  formatLocale: string = locale,
): string {
  let nodes = parsedMessages.get(text);
  if (nodes === undefined) {
    nodes = parseMessage(text);
    parsedMessages.set(text, nodes);
  }
  return formatNodes(nodes, { values, locale, formatLocale }, undefined);
}

interface Formatting {
  readonly values: MessageArguments;
  readonly locale: string;
  readonly formatLocale: string;
}

/** `numberText` is what "#" stands for: the number of the innermost plural around these nodes. */
function formatNodes(
  nodes: readonly MessageNode[],
  formatting: Formatting,
  numberText: string | undefined,
): string {
  let result = "";
  for (const node of nodes) {
    switch (node.kind) {
      case "text":
        result += numberText === undefined ? node.value : node.value.replaceAll("#", numberText);
        break;
      case "argument":
        result += argumentValue(node.name, formatting.values);
        break;
      case "select": {
        const chosen = chooseOption(node.options, String(argumentValue(node.name, formatting.values)));
        result += formatNodes(chosen, formatting, numberText);
        break;
      }
      case "plural":
      case "selectordinal": {
        const number = argumentValue(node.name, formatting.values);
        if (typeof number !== "number" || !Number.isFinite(number)) {
          throw new TypeError(`Argument "${node.name}" must be a finite number`);
        }
        const rules = pluralRules(node.kind, formatting.locale);
        const chosen = chooseOption(node.options, pluralSelector(node.options, number, rules));
        result += formatNodes(chosen, formatting, numberFormat(formatting.formatLocale).format(number));
        break;
      }
    }
  }
  return result;
}

function argumentValue(name: string, values: MessageArguments): string | number {
  const value = Object.hasOwn(values, name) ? values[name] : undefined;
  if (value === undefined) throw new Error(`Message is missing the argument "${name}"`);
  return value;
}

function chooseOption(options: readonly MessageOption[], selector: string): readonly MessageNode[] {
  const chosen = findOption(options, selector) ?? findOption(options, "other");
  if (chosen === undefined) {
    throw new Error(`No option matches "${selector}" and there is no other option`);
  }
  return chosen.nodes;
}

function pluralSelector(options: readonly MessageOption[], number: number, rules: Intl.PluralRules): string {
  const exact = `=${number}`;
  if (findOption(options, exact)) return exact;
  const category = rules.select(number);
  return findOption(options, category) ? category : "other";
}

function findOption(options: readonly MessageOption[], selector: string): MessageOption | undefined {
  return options.find((option) => option.selector === selector);
}

const cardinalRules = new Map<string, Intl.PluralRules>();
const ordinalRules = new Map<string, Intl.PluralRules>();
const numberFormats = new Map<string, Intl.NumberFormat>();

function pluralRules(kind: "plural" | "selectordinal", locale: string): Intl.PluralRules {
  return kind === "plural"
    ? keptFor(cardinalRules, locale, () => new Intl.PluralRules(locale))
    : keptFor(ordinalRules, locale, () => new Intl.PluralRules(locale, { type: "ordinal" }));
}

function numberFormat(locale: string): Intl.NumberFormat {
  return keptFor(numberFormats, locale, () => new Intl.NumberFormat(locale));
}

/** Locale objects are costly to make and never change. */
function keptFor<T>(kept: Map<string, T>, locale: string, create: () => T): T {
  let value = kept.get(locale);
  if (value === undefined) {
    value = create();
    kept.set(locale, value);
  }
  return value;
}
