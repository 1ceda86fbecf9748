import { DESIGN_TOKENS } from "./tokens.ts";

type ThemeId = (typeof DESIGN_TOKENS)["color"]["themes"][number]["id"];
type Themed = string | Readonly<Record<ThemeId, string>>;
interface TypeStyle {
  readonly name: string;
  readonly fontSize: number;
  readonly lineHeight?: number;
  readonly letterSpacing?: number;
  readonly phone?: { readonly fontSize: number; readonly lineHeight: number };
}

const themeIds: readonly ThemeId[] = DESIGN_TOKENS.color.themes.map((theme) => theme.id);
const colors: readonly { readonly name: string; readonly value: Themed }[] = DESIGN_TOKENS.color.tokens;
const typeStyles: readonly TypeStyle[] = DESIGN_TOKENS.type.groups.flatMap(
  (group): readonly TypeStyle[] => group.styles,
);

/** `bg-canvas` gives `--color-canvas`, `accent-text` gives `--color-accent-text`. */
const colorProperty = (name: string) => `--color-${name.replace(/^(?:bg|text|border)-/, "")}`;

function colorIn(theme: ThemeId, value: Themed): string {
  const own = typeof value === "string" ? value : value[theme];
  const reference = /^\{(.+)\}$/.exec(own)?.[1];
  if (reference === undefined) return own;
  const target = colors.find((token) => token.name === reference);
  if (!target) throw new Error(`The colour ${reference} is not among the design tokens.`);
  return colorIn(theme, target.value);
}

/** The overlay shadow keeps its shape in every theme and changes only its colour. */
const [overlay] = DESIGN_TOKENS.shadow.tokens;
const overlayColor = (theme: ThemeId) => overlay.value[theme].slice(overlay.value[theme].indexOf("rgba("));
const overlayShape = overlay.value.dark.slice(0, overlay.value.dark.indexOf("rgba("));

const themeColors = (theme: ThemeId) => [
  ...colors.map(({ name, value }) => `${colorProperty(name)}: ${colorIn(theme, value)};`),
  `--shadow-overlay-color: ${overlayColor(theme)};`,
];

const block = (selector: string, lines: readonly string[]) => `${selector} {\n  ${lines.join("\n  ")}\n}`;
const asWritten = (group: {
  readonly tokens: readonly { readonly name: string; readonly value: string }[];
}) => group.tokens.map(({ name, value }) => `--${name}: ${value};`);

/** The theme part of the page's stylesheet: the names that its class lists are made of, and nothing else. */
export function tokenStylesheet(): string {
  const theme = [
    "--*: initial;",
    "--spacing-0: 0px;",
    "--font-weight-normal: 400;",
    "--font-weight-semibold: 600;",
    "--font-weight-strong: 650;",
    "--font-weight-bold: 700;",
    `--font-sans: ${DESIGN_TOKENS.type.families.sans};`,
    `--font-mono: ${DESIGN_TOKENS.type.families.mono};`,
    "--default-font-family: var(--font-sans);",
    "--default-mono-font-family: var(--font-mono);",
    ...themeColors("dark").filter((line) => line.startsWith("--color-")),
    ...typeStyles.flatMap(({ name, fontSize, lineHeight, letterSpacing }) => [
      `--text-${name}: ${fontSize}px;`,
      ...(lineHeight === undefined ? [] : [`--text-${name}--line-height: ${lineHeight}px;`]),
      ...(letterSpacing === undefined ? [] : [`--tracking-${name}: ${letterSpacing}em;`]),
    ]),
    ...DESIGN_TOKENS.spacing.tokens.map(({ name, value }) => `--spacing-${name}: ${value};`),
    ...DESIGN_TOKENS.size.tokens.map(
      ({ name, value }) => `--spacing-${name.replace("size-", "")}: ${value};`,
    ),
    ...asWritten(DESIGN_TOKENS.radius),
    ...asWritten(DESIGN_TOKENS.easing),
    "--animate-spin: spin var(--duration-spin) linear infinite;",
    "--animate-pulse: pulse var(--duration-pulse) var(--ease-out) infinite;",
    "@keyframes spin { to { transform: rotate(360deg); } }",
    "@keyframes pulse { 0%, 60%, 100% { opacity: 0.35; } 30% { opacity: 1; } }",
  ];
  const phone = typeStyles.flatMap(({ name, phone: sizes }) =>
    sizes
      ? [`--text-${name}: ${sizes.fontSize}px;`, `--text-${name}--line-height: ${sizes.lineHeight}px;`]
      : [],
  );
  return [
    block("@theme static", theme),
    block("@theme inline", [`--shadow-overlay: ${overlayShape}var(--shadow-overlay-color);`]),
    block(
      ":root",
      [DESIGN_TOKENS.control, DESIGN_TOKENS.duration, DESIGN_TOKENS.zIndex].flatMap((group) =>
        asWritten(group),
      ),
    ),
    // Until the page's script has said which theme the person wants, the page is as light or dark as their system.
    block(":root:not([data-theme])", ["color-scheme: light dark;", "--color-canvas: canvas;"]),
    // Any element may carry a theme of its own, so the colours follow the nearest one that does.
    ...themeIds.map((id) => block(`[data-theme="${id}"]`, themeColors(id))),
    block("@media (max-width: 640px)", [block(":root", phone)]),
  ].join("\n\n");
}
