import { readFileSync } from "node:fs";
import { inflateSync } from "node:zlib";
import { BACKGROUND } from "./look";
import { openXServer, type XServer } from "./x-server";

interface XWindowsOptions {
  /** What the application is called, also where its page has no name yet. */
  readonly name: string;
  /** How the desktop knows the application's windows. */
  readonly className: string;
  /** File of the application's picture, which `scripts/icons.mjs` draws. */
  readonly icon: string;
  /** Ends of the host names that Chromium could call a window after. */
  readonly hosts: readonly string[];
  /** Whether the page is going to look dark; null when nobody knows. */
  readonly isDark: Promise<boolean | null>;
  /** Completes when the first page shows something. */
  readonly painted: Promise<void>;
  /** Whether the person sees the application's window. */
  readonly isShown: () => boolean;
}

/** A window manager may move, resize and close a dialog, and neither minimise nor maximise it. */
const DIALOG_HINTS = [3, 2 | 4 | 32, 1, 0, 0];

const NAMES = {
  class: "WM_CLASS",
  hints: "_MOTIF_WM_HINTS",
  icon: "_NET_WM_ICON",
  title: "_NET_WM_NAME",
  over: "WM_TRANSIENT_FOR",
  type: "_NET_WM_WINDOW_TYPE",
  dialog: "_NET_WM_WINDOW_TYPE_DIALOG",
  state: "_NET_WM_STATE",
  offTaskbar: "_NET_WM_STATE_SKIP_TASKBAR",
  ofAtom: "ATOM",
  ofNumber: "CARDINAL",
  ofWindow: "WINDOW",
  ofText: "STRING",
  ofUnicode: "UTF8_STRING",
} as const;
type Atoms = Readonly<Record<keyof typeof NAMES, number>>;

const numbersIn = (data: Buffer) =>
  Array.from({ length: data.length / 4 }, (_, index) => data.readUInt32LE(index * 4));

/**
 * Chromium calls a window after an address until its page has a name, gives it an icon of its own or the page's small one,
 * begins it in the desktop's colours, not in the page's, and takes dialogs for windows like any other. Where an X server shows
 * them, this puts it right, most often before anybody can see it.
 */
export async function correctXWindows(
  env: NodeJS.ProcessEnv,
  { name, className, icon: iconFile, hosts, isDark, painted, isShown }: XWindowsOptions,
): Promise<void> {
  const dialogs = new Set<number>();
  let main = 0;

  const isAddress = (title: string) =>
    /^_(text\/html;|crx_)/.test(title) || hosts.some((end) => title.split("/")[0]?.endsWith(end));

  /** Until the page has painted, Chromium shows greys of its own, one after the other. */
  const fill = async (window: number, isFirst: boolean) => {
    const willBeDark = await isDark;
    if (willBeDark === null) return;
    const color = willBeDark ? BACKGROUND.dark : BACKGROUND.light;
    server.setBackground(window, color);
    if (isFirst) void painted.then(server.cover(window, color));
  };
  const makeDialog = (window: number) => {
    dialogs.add(window);
    server.write(window, atoms.type, atoms.ofAtom, [atoms.dialog]);
    // Over a window that is out of sight it would be so, too.
    if (isShown()) server.write(window, atoms.over, atoms.ofWindow, [main]);
  };
  const icon = inflateSync(readFileSync(iconFile));
  const iconWords = numbersIn(icon);
  const hasIcon = async (window: number) => {
    const shown = await server.read(window, atoms.icon);
    // Of a long value the server gives the beginning.
    return shown.length > 0 && shown.equals(icon.subarray(0, shown.length));
  };
  const correct = async (window: number) => {
    const [instance = "", group] = String(await server.read(window, atoms.class)).split("\0");
    if (group !== className) return;
    if (instance !== className) {
      void fill(window, main === 0 && instance.startsWith("text_html"));
      server.write(window, atoms.class, atoms.ofText, `${className}\0${className}\0`);
      if (instance.startsWith("text_html")) main = window;
      if (instance.startsWith("crx_")) makeDialog(window);
    }
    if (dialogs.has(window) && (await server.read(window, atoms.hints))[0] !== DIALOG_HINTS[0])
      server.write(window, atoms.hints, atoms.hints, DIALOG_HINTS);
    // A taskbar need not show what stands over its program's own window. Chromium and the window manager write this, too.
    if (dialogs.has(window) && (await server.read(window, atoms.over)).length > 0) {
      const states = numbersIn(await server.read(window, atoms.state));
      if (!states.includes(atoms.offTaskbar))
        server.write(window, atoms.state, atoms.ofAtom, [...states, atoms.offTaskbar]);
    }
    if (!(await hasIcon(window))) server.write(window, atoms.icon, atoms.ofNumber, iconWords);
    if (isAddress(String(await server.read(window, atoms.title))))
      server.write(window, atoms.title, atoms.ofUnicode, name);
  };
  // A window may be gone by the time that it is asked about.
  const look = (window: number) => void correct(window).catch(() => {});
  const begin = (window: number) => {
    server.followProperties(window);
    look(window);
  };

  const server: XServer = await openXServer(env, (event) => {
    if (event.name === "created") begin(event.window);
    else if ([atoms.class, atoms.hints, atoms.icon, atoms.state, atoms.title].includes(event.property))
      look(event.window);
  });
  const atoms = Object.fromEntries(
    await Promise.all(Object.entries(NAMES).map(async ([key, name]) => [key, await server.atom(name)])),
  ) as Atoms;
  server.followChildren(server.root);
  // On a busy computer Chromium's first window is there by now.
  for (const window of await server.children(server.root)) begin(window);
}
