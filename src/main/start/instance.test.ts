import { expect, it } from "vitest";
import type { HostApp, HostWindow, PreventableEvent } from "../host";
import { installReturnLinks, returnLink } from "./instance";

function start({ argv = [] as string[], isFirst = true, scheme = "mivo" } = {}) {
  const steps: unknown[] = [];
  const listeners = new Map<string, (...args: never[]) => void>();
  const window = {
    isMinimized: () => true,
    restore: () => steps.push("restored"),
    show: () => steps.push("shown"),
    focus: () => steps.push("focused"),
    page: { isDestroyed: () => false, send: (...message: unknown[]) => steps.push(message) },
  } as unknown as HostWindow;
  let open: HostWindow | undefined;
  const links = installReturnLinks({
    app: {
      on(event: string, listener: (...args: never[]) => void) {
        listeners.set(event, listener);
        return () => {};
      },
      quit: () => steps.push("quit"),
      requestSingleInstanceLock: () => isFirst,
      registerProtocolClient: () => true,
    } as unknown as HostApp,
    platform: "linux",
    windowsStore: false,
    register: true,
    scheme,
    argv,
    window: () => open,
  });
  return {
    ...links,
    steps,
    openWindow: () => {
      open = window;
    },
    secondInstance: (...args: string[]) => listeners.get("second-instance")?.(...([args, "/"] as never[])),
    openUrl: (url: string) => {
      const event: PreventableEvent = { preventDefault: () => steps.push("handled") };
      listeners.get("open-url")?.(...([event, url] as never[]));
    },
  };
}

const SHOWN = ["restored", "shown", "focused"];
const returned = (to: string) => ["mivo:account-event", { event: "returned", to }];

it("brings the window forward for every link and tells the page the valid ones", () => {
  const app = start();
  app.openWindow();
  app.secondInstance("mivo", "/app", returnLink("mivo", "signin"), "mivo://return?to=elsewhere");
  expect(app.steps).toEqual([...SHOWN, returned("signin")]);
  app.steps.length = 0;
  app.openUrl("mivo://open?page=settings");
  expect(app.steps).toEqual([
    "handled",
    ...SHOWN,
    ["mivo:account-event", { event: "open", page: "settings" }],
  ]);
});

it("remembers the page that a link opens before there is a window, and no return", () => {
  expect(start({ argv: ["mivo", "mivo://open?page=settings"] }).startUrl("mivo://app/")).toBe(
    "mivo://app/#/settings",
  );
  const app = start();
  app.secondInstance(returnLink("mivo", "account"));
  expect(app.startUrl("mivo://app/")).toBe("mivo://app/");
  app.secondInstance("mivo://open?page=settings");
  expect(app.startUrl("mivo://app/")).toBe("mivo://app/#/settings");
});

it("hears only the links of its own release channel", () => {
  const app = start({ scheme: "mivo-beta" });
  app.openWindow();
  app.secondInstance(returnLink("mivo", "signin"), returnLink("mivo-beta", "connector"));
  expect(app.steps).toEqual([...SHOWN, returned("connector")]);
});

it("quits beside another instance", () => {
  const app = start({ isFirst: false });
  expect(app.primary).toBe(false);
  expect(app.steps).toEqual(["quit"]);
});
