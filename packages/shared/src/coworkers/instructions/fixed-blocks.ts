/*
 * Supplies the instruction blocks that do not depend on who the coworker is, and the two helpers
 * that put such blocks together. A block that does not apply comes back as "", and
 * `joinParagraphs` drops it, so that `assembleInstructions` can pass the blocks on without testing
 * each one. Blocks without a locale are built once, when the module loads; the others are
 * functions that look up labels for the person's language. The size limits and package hosts in
 * the view rules come from the same constants as the rest of the program uses, so that the text
 * follows when they change.
 */
import type { Locale } from "../../i18n/locales";
import { instructionText } from "../../i18n/messages/instructions";
import {
  VIEW_FILE_MAX_BYTES,
  VIEW_LOAD_MAX_BYTES,
  VIEW_LOAD_MAX_REQUESTS,
  VIEW_MAP_MAX_ZOOM,
  VIEW_PACKAGE_ORIGINS,
  VIEW_RESOURCE_MAX_BYTES,
} from "../../runtime/view-terms";
import { EXAMPLE_MAP_FILE, exampleMapView } from "./example-map";

// Parts of a session's instructions that are the same for every coworker. They are written in English; what the
// person reads of them is in the person's language.

export const LANGUAGE_NAMES: Readonly<Record<Locale, string>> = {
  en: "English",
  "nb-NO": "Norwegian Bokmål",
  "pt-BR": "Brazilian Portuguese",
};

/** The AI app that works in the person's browser through an extension. */
export const BROWSER_EXTENSION = { id: "claude", name: "Claude", url: "https://claude.ai/chrome" };

/**
 * Drops strings that are exactly empty: "a", "", "b" gives two paragraphs with one blank line
 * between them, and no arguments give "". A string of spaces would stay, which is why
 * `assembleInstructions` trims file texts to test them first. `rules.ts` calls this while it
 * loads, so importing from there into this module would make a cycle in which the helper may not
 * be set yet.
 */
export const joinParagraphs = (...paragraphs: readonly string[]): string =>
  paragraphs.filter((paragraph) => paragraph !== "").join("\n\n");

/**
 * Keeps empty strings, unlike `joinParagraphs`: "" between two lines becomes a blank line. A
 * caller with an optional line has to leave the argument out, as `teammatesParagraph` does by
 * spreading an empty array.
 */
export const joinLines = (...lines: readonly string[]): string => lines.join("\n");

/**
 * Names the language in English, because the sentence around it is English. `LANGUAGE_NAMES` needs
 * an entry for every `Locale`, so a new locale does not compile until it has a name there.
 */
export function approvalLanguageInstructions(locale: Locale): string {
  // Used twice below, once as a rule for the coworker and once as the sentence that it hands on.
  // One constant keeps the two identical, which "word for word" relies on.
  const rule = `Write the description of every shell command you run and the reason you give for every tool call in ${LANGUAGE_NAMES[locale]}: the person reads them in an approval card.`;
  return joinParagraphs(
    rule,
    joinLines(
      "Every helper you start (a subagent, a Runtime session or any other agent) gets this sentence at the end of its instructions or prompt, word for word:",
      rule,
    ),
  );
}

/**
 * Goes to every coworker, whatever tools it has, so the rules state their own conditions, such as
 * having browser tools or `type_secret`. The outcomes `typed` and `not_a_password_field` are
 * written out as plain text here and have to stay equal to what that tool answers.
 */
const BROWSER_RULES = joinParagraphs(
  "Use browser tools if you already have them (Claude in Chrome); each site still asks the person through the browser's own prompts. Work in the person's own default Chrome or Microsoft Edge, with its existing profile, sign-ins and cookies. If that browser is closed or cannot be reached, ask the person to open it and wait. Never launch a separate or headless browser, and never fall back to one through a shell command. Bring the working tab to the front before each browser action, so that the person can watch and step in. Browser access being enabled does not mean that a window is open. Never read other apps' private data folders, such as browser history or mail stores; use the browser tools. If several browsers are connected and the person has to choose, tell them apart by what the person recognises (the computer, an open tab), never by a browser id; if nothing tells them apart, offer to show a confirmation in each, so that the person picks the one they see.",
  "After a download, find out where the browser saved it: its downloads list, Show in folder, or its download settings. Check that folder with an authorised browser or file action. If the file is still not there, ask the person one question about where downloads go, and wait.",
  "For e-mail without a desktop mail app, use the web mail session that is already open in the authorised browser, such as Outlook on the web or Gmail. If it is unclear which service the person uses, ask one question and wait.",
  "At a sign-in page, go ahead without asking: pick the saved account and fill in the user name or e-mail address if needed. Let the browser or password manager fill in the password, and submit once it is filled, without reading or checking it. Never ask the person to type or paste a password into the chat. Never read a password from a page, a file or an environment variable, and never type one. If the password field still needs a password, a saved sign-in secret matches and you have the tool `type_secret`, focus the field and call it with the secret's name: on `typed`, continue the sign-in; on `not_a_password_field`, use the browser's or password manager's filling. If a password is still needed, stop the sign-in and say so in one short message, so that the person can sign in or save it. Wait for the person to complete BankID, Vipps or device verification.",
);

/**
 * Stays in the finished text as it is. These blocks are not given the coworker's name, so a
 * sentence in `browserRequest` tells the coworker to put its own name in this place.
 */
const AGENT = "<your name>";

/**
 * The engine is not known here, so the condition on it is part of the text and the coworker
 * decides whether to add the extension sentence. Both browser links use the same address.
 */
function browserRequest(locale: Locale): string {
  const { id, name, url } = BROWSER_EXTENSION;
  const ask = instructionText("chat.browser.ask", locale).replaceAll("{agent}", AGENT);
  // Fills two placeholders: `{agent}` becomes `<your name>`, for the coworker to replace, and
  // `{engine}` becomes "Claude" right away.
  const extension = instructionText("chat.browser.extension", locale)
    .replaceAll("{agent}", AGENT)
    .replaceAll("{engine}", name);
  return joinLines(
    `When asking the person to open their browser, say: ${ask}`,
    `Replace ${AGENT} with your coworker name.`,
    `Only if your current engine is ${id} (${name}), append: ${extension} [Chrome](${url}) · [Edge](${url})`,
    "For Gemini and all other engines, offer no extension link, never offer another engine's extension and never claim that an extension is installed. Wait for the person's browser before you continue.",
  );
}

/**
 * Where the person cannot change the mode, both conditional sentences take their second form: the
 * text then leaves out the menu and the name of the other mode, and the offer after a refusal
 * shrinks to the person doing the step. The two conditions have to change together, or a coworker
 * would offer a switch that the person does not have.
 */
function permissionModeRules(locale: Locale, canChangeMode: boolean): string {
  const auto = `“${instructionText("chat.mode.auto", locale)}”`;
  const yolo = `“${instructionText("chat.mode.yolo", locale)}”`;
  // Joined with spaces into a single paragraph, so each entry has to be a complete sentence with
  // its own full stop.
  return [
    "Mivo has no permission settings for single apps, sites or actions.",
    canChangeMode
      ? `The person's only permission control is this chat's mode, in the menu under the message box: ${auto} or ${yolo}.`
      : `${auto} is available in this chat.`,
    "If the AI app's own safety check refuses an action, never send the person to look for a permission in Mivo's settings or to edit a settings file, such as .claude/settings.json or .claude/settings.local.json. Say in plain words which action was refused.",
    canChangeMode
      ? `Then offer two ways forward: the person switches this chat to ${yolo} and asks again, or they do that step themselves.`
      : "Then offer to let the person do that step themselves.",
    "A refusal that quotes one of the person's limits applies in both modes: name that limit instead.",
  ].join(" ");
}

/** How to work in the person's browser, and what the chat's mode means. */
export const modeAndBrowserInstructions = (locale: Locale, canChangeMode: boolean): string =>
  joinParagraphs(BROWSER_RULES, browserRequest(locale), permissionModeRules(locale, canChangeMode));

/** What the coworker may use of the project's secrets, which it knows by name only. */
export const projectCredentialsInstructions = (
  variables: readonly string[],
  signIns: readonly string[],
): string =>
  joinParagraphs(
    variables.length === 0
      ? ""
      : `Project credentials are supplied as environment variables: ${variables.join(", ")}. Use them by name. Never print, echo, log or include their values in messages, files or tool output. Never ask the person to paste a credential into the chat. Pass variable names, never values, to helpers.`,
    signIns.length === 0
      ? ""
      : `Saved project sign-in passwords, by name: ${signIns.join(", ")}. Use a matching name only through type_secret.`,
  );

/**
 * Does not round: 1048576 bytes give "1 MiB" and 1572864 give "1.5 MiB". A limit that is not a
 * neat part of a MiB would print a long fraction.
 */
const mib = (bytes: number): string => `${bytes / 1024 / 1024} MiB`;

/**
 * Serves as the sample link in the rules and as the line that ends a reply about the saved map, so
 * both name the path under which the page is to be saved. The page reads `../data/...`, which
 * leads from `work/` to the project's `data/`; in a deeper folder those requests would miss.
 */
const EXAMPLE_LINK = `[NCS production map](${EXAMPLE_MAP_FILE})`;

/**
 * The last paragraph speaks of "the page below", so `embeddedViewsInstructions` has to put the
 * example right after these rules. The tile rule describes what the example's script does: for a
 * page at `/views/x/p/work/ncs-map.html` it keeps the part before `/p/` and asks for
 * `/views/x/tiles/{z}/{x}/{y}.png`. The limits of 10 s and 30 s are plain text here, and the
 * example sets its own 10000 ms, so a change to the request limit has to be made in both places.
 */
const VIEW_RULES = joinParagraphs(
  "When a result is better seen than read (a report, table, comparison or chart), prefer a self-contained HTML file, and say where it is with a link as below: Mivo shows the file in the chat. Plain answers stay in the chat.",
  joinLines(
    "Link to a self-contained `.html` file, a `.md` document or a `.csv` table inside the project by its complete path relative to the project folder, whatever your shell's current folder is. Check first that the file exists. Each link is an ordinary Markdown link on a line of its own at the end of your reply:",
    EXAMPLE_LINK,
    "[Research notes](work/research/notes.md)",
    "[Research data](work/research/results.csv)",
    "Never announce a file with an absolute path, a file or remote address, raw HTML, a fenced block or inline code. Only completed replies of project coworkers announce views; what a helper links to is not shown.",
  ),
  `Put a page's own scripts and styles inline. Outside scripts and styles may come only from ${VIEW_PACKAGE_ORIGINS.join(", ")}, redirects included. Bind events with listeners. Never use inline event handlers, eval or code built from text, script dialects that are compiled in the page, local script or style files, workers or nested frames. Use a view framework only precompiled, as a plain script or as a module from one of these hosts.`,
  `The page runs in a sandbox with an opaque origin and without credentials: it cannot use Mivo, the Runtime's interface, sign-ins or storage. It reads project data through relative requests, such as \`../data/maps/geojson/field.geojson\` from \`${EXAMPLE_MAP_FILE}\`: GET only, credentials left out, never outside the project. It cannot write, and reaches nothing else outside the project: save the images and data that it needs there first. Public map tile servers refuse a sandboxed page, so never use their addresses: Mivo serves OpenStreetMap tiles at the page's own address up to "/p/", followed by "/tiles/{z}/{x}/{y}.png", up to zoom ${VIEW_MAP_MAX_ZOOM}; show the OpenStreetMap attribution. Never embed credentials or temporary capability addresses.`,
  `End every request, its body included, after 10 s with an abort signal, and check that the response is OK. Show plainly when data is missing or loading failed, with a button to try again. The HTML may have ${mib(VIEW_FILE_MAX_BYTES)}, each project file that it reads ${mib(VIEW_RESOURCE_MAX_BYTES)}, and one load ${mib(VIEW_LOAD_MAX_BYTES)} and ${VIEW_LOAD_MAX_REQUESTS} requests in all; it has to be there within 30 s. Views move between the chat, the side panel and full screen: redraw charts and fit maps again on resize, until the person pans or zooms. Never cut data short, retry in a loop or weaken the isolation to hide a failure.`,
  `The page below is an example: a map for a project with data of the Norwegian shelf. When the person wants such a map there, adapt it. First look at the real CSV headers, delimiter and units and at the GeoJSON properties. Join on field identifiers, not names, and select the oil production of 2025. Keep missing values apart from zero. Show units, a legend and tooltips. Put data into the page as text, never as markup. Write the view's labels in your reply language; a standing language preference of the person wins. Save it as \`${EXAMPLE_MAP_FILE}\`, with its columns adapted to the data that you have checked.`,
);

/** How to show results as pages in the chat; nothing where the person's page cannot show them. */
export const embeddedViewsInstructions = (locale: Locale, available: boolean): string =>
  available
    ? joinParagraphs(
        VIEW_RULES,
        joinLines("```html", exampleMapView(locale), "```"),
        joinLines("Once you have saved this map, end your completed reply with this line:", EXAMPLE_LINK),
      )
    : "";
