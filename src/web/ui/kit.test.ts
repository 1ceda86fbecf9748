/*
 * Drives the interface kit in a real browser, on a gallery page that draws chosen sections of it,
 * and checks what only a browser can show: focus, stacking, positions, timers and computed
 * colours. One gallery serves all tests. Most share `page`, which `open` loads anew; those that
 * depend on time share `still`, whose clock moves only when told to; and those that need another
 * window or user agent make a page of their own and close it.
 */
import type { Locator, Page } from "playwright-core";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { type GalleryState, galleryAddress, type RunningGallery, startGallery } from "../../../e2e/gallery";

let gallery: RunningGallery;
let page: Page;
beforeAll(async () => {
  gallery = await startGallery();
  page = await gallery.newPage();
});
// When the start itself failed there is no gallery, and a second error here would only distract
// from the first.
afterAll(() => gallery?.close());

/**
 * Sets the size each time, because some tests narrow the shared page. `only` comes last and so
 * wins over one in `state`.
 */
async function open(only: readonly string[], state?: GalleryState) {
  await page.setViewportSize({ width: 900, height: 700 });
  await page.goto(galleryAddress({ ...state, only }));
}
/** A page on which time stands still until the test lets some of it pass. */
let still: Page;
/**
 * Makes the page at first use and then keeps it with its clock; later calls only load it anew.
 */
async function openStandingStill(...only: readonly string[]) {
  if (!still) {
    still = await gallery.newPage();
    // Has to come before the first load, so that the page's scripts already get the false clock.
    // It then jumps to one hour, 3,600,000 ms, and stops there.
    await still.clock.install({ time: 0 });
    await still.clock.pauseAt(3_600_000);
  }
  await still.goto(galleryAddress({ only }));
}
/**
 * A locator looks again at each use, so this follows the focus as it moves.
 */
const focused = () => page.locator(":focus");
/**
 * Exact, so that a name does not also match a longer one which contains it.
 */
const button = (within: Page | Locator, name: string) => within.getByRole("button", { name, exact: true });
const press = async (...keys: readonly string[]) => {
  for (const key of keys) await page.keyboard.press(key);
};

describe("dialogs", () => {
  it("keep Tab inside, with one stop for a group of radios, and give focus back", async () => {
    await open(["dialogs"]);
    await button(page, "form").click();
    const dialog = page.getByRole("dialog", { name: "Chat details" });
    expect(await focused().textContent()).toBe("Chat details");

    const stops: string[] = [];
    // Six presses for five stops: the last one has to come round to the first again.
    for (let stop = 0; stop < 6; stop++) {
      await press("Tab");
      stops.push(
        await focused().evaluate(
          (element) => element.ariaLabel ?? element.closest("label, button")?.textContent ?? "",
        ),
      );
    }
    expect(stops).toEqual(["B", "Size", "Chat actions", "Cancel", "Save", "B"]);
    // Backwards from the first stop, the way round leads to the last.
    await press("Shift+Tab");
    expect(await focused().textContent()).toBe("Save");

    // Cancel brings up a second dialog over the first. Each Escape closes just the upper one, and
    // focus goes back step by step: to Cancel, then to the button on the page.
    await button(dialog, "Cancel").click();
    await page.getByRole("dialog", { name: "Remove Chat details?" }).waitFor();
    await press("Escape");
    expect(await focused().textContent()).toBe("Cancel");
    await press("Escape");
    expect(await dialog.count()).toBe(0);
    expect(await focused().textContent()).toBe("form");
  });

  it("leave Escape to a half-typed character", async () => {
    await open(["dialogs"]);
    await button(page, "confirm").click();
    const dialog = page.getByRole("dialog");
    // Gives the dialog a text field to compose in; `appendChild` returns the new input, which then
    // takes the focus.
    await dialog.evaluate((element) => element.appendChild(document.createElement("input")).focus());
    // Playwright's keyboard cannot compose characters, so this speaks to Chromium directly.
    const input = await page.context().newCDPSession(page);
    await input.send("Input.imeSetComposition", { text: "に", selectionStart: 1, selectionEnd: 1 });
    await press("Escape");
    expect(await dialog.count()).toBe(1);
    // Commits the character. From here on Escape is an ordinary key again and closes the dialog.
    await input.send("Input.insertText", { text: "に" });
    await press("Escape");
    await dialog.waitFor({ state: "detached" });
  });

  it("stay for as long as their owner wants, however often they are cancelled", async () => {
    await openStandingStill("dialogs");
    const cancel = async (times: number) => {
      for (let time = 0; time < times; time++) await still.keyboard.press("Escape");
    };
    await button(still, "danger").click();
    const dialog = still.getByRole("dialog");
    // No timer of the page runs until the clock is moved, so all the cancelling below falls into
    // the time when the action is still under way.
    await button(dialog, "Remove limit").click();
    await cancel(3);
    // The browser's own way to cancel, which it lets nobody refuse twice in a row.
    await still.evaluate(() => (document.activeElement as HTMLElement).blur());
    await cancel(3);
    // Now the action can end. It fails with an alert, which also proves that the dialog outlived
    // six cancels, and after that a single Escape closes it.
    await still.clock.runFor(2000);
    await dialog.getByRole("alert").waitFor();
    await cancel(1);
    expect(await dialog.count()).toBe(0);
  });
});

describe("menus", () => {
  it("start at the chosen item, go round with the arrow keys and give focus back", async () => {
    await open(["menus"]);
    await button(page, "Ask when needed").click();
    // Chooses the last item. The trigger is named after the choice, so the next line finds it
    // under its new name.
    await press("End", "Enter");
    await button(page, "Act without asking").click();
    expect(await focused().getAttribute("aria-checked")).toBe("true");
    expect(await focused().textContent()).toContain("Act without asking");
    // Down from the last item leads round to the first, and up leads back.
    await press("ArrowDown");
    expect(await focused().textContent()).toContain("Ask when needed");
    await press("ArrowUp");
    expect(await focused().textContent()).toContain("Act without asking");
    await press("Escape");
    expect(await page.getByRole("menu").count()).toBe(0);
    expect(await focused().getAttribute("aria-label")).toBe("Act without asking");
  });

  it("open in front of their dialog and close alone", async () => {
    await open(["dialogs"]);
    await button(page, "form").click();
    const dialog = page.getByRole("dialog");
    await button(dialog, "Chat actions").click();
    const menu = dialog.getByRole("menu");
    // A real press: it fails when anything lies above the item.
    await menu.getByRole("menuitem", { name: "Copy folder path" }).click();
    expect(await menu.count()).toBe(0);
    // Enter can only open the menu again if focus went back to its trigger. Escape must then close
    // the menu and leave the dialog.
    await press("Enter", "Escape");
    expect(await menu.count()).toBe(0);
    expect(await dialog.count()).toBe(1);
    // Tab closes the menu and moves on from the trigger, so focus lands on the stop after it.
    await press("Enter", "Tab");
    expect(await menu.count()).toBe(0);
    expect(await focused().textContent()).toBe("Cancel");
  });

  it("give a dialog that an item opened the trigger to return to", async () => {
    await open(["menus"]);
    const trigger = page.locator("#menus [aria-haspopup]").first();
    await trigger.click();
    await page.getByRole("menuitem", { name: "Delete chat" }).click();
    await page.getByRole("dialog").waitFor();
    // The item that opened the dialog went away with its menu, so focus has to return to the
    // menu's trigger instead.
    await press("Escape");
    expect(await trigger.evaluate((element) => element === document.activeElement)).toBe(true);
  });

  it("open at the pointer or under their area, inside the window, until the page scrolls", async () => {
    await open(["menus"]);
    const area = page.locator("[data-menu-area]");
    const menu = page.getByRole("menu");
    await area.focus();
    await press("Shift+F10");
    const [areaBox, underArea] = [await area.boundingBox(), await menu.boundingBox()];
    // Opened by keyboard there is no pointer position: the menu starts at the left edge of the
    // area, right below its bottom.
    expect(underArea).toMatchObject({ x: areaBox?.x, y: (areaBox?.y ?? 0) + (areaBox?.height ?? 0) });

    await press("Escape");
    // Narrow enough that a menu at the pointer would stick out on the right. It has to be moved
    // left until its right edge meets the window's, at 300.
    await page.setViewportSize({ width: 300, height: 700 });
    await area.click({ button: "right", position: { x: 100, y: 10 } });
    const atPointer = await menu.boundingBox();
    expect((atPointer?.x ?? 0) + (atPointer?.width ?? 0)).toBe(300);
    await page.mouse.wheel(0, 100);
    await menu.waitFor({ state: "detached" });
  });
});

describe("toasts", () => {
  it("can be used above a dialog that opens over them, and stay when it closes", async () => {
    await open(["dialogs", "notices"]);
    await button(page.locator("#notices"), "error").click();
    const toast = page.locator(".mivo-toasts [role=alert]");
    await button(page, "form").click();
    const dialog = page.getByRole("dialog", { name: "Chat details" });
    await dialog.waitFor();
    // Real presses: they fail when the dialog lies above or makes the toast inert.
    await button(toast, "Try again").click({ trial: true });
    // The trial press above checks that the button can be reached without pressing it, so the
    // toast is still there to outlive the dialog.
    await press("Escape");
    expect(await dialog.count()).toBe(0);
    await button(toast, "Close").click();
    expect(await toast.count()).toBe(0);
  });

  it("leave the buttons of a dialog free in a narrow window", async () => {
    const narrow = await gallery.newPage({ viewport: { width: 390, height: 500 } });
    await narrow.goto(galleryAddress({ only: ["dialogs", "notices"] }));
    await button(narrow.locator("#notices"), "error").click();
    await button(narrow.locator("#dialogs"), "confirm").click();
    await button(narrow.locator(".mivo-toasts"), "Try again").click({ trial: true });
    // A real press, which would fail if the toast covered the button.
    await button(narrow.getByRole("dialog"), "Allow").click();
    await narrow.getByRole("dialog").waitFor({ state: "detached" });
    await narrow.close();
  });

  it("go by themselves, but not while somebody points at them or uses them", async () => {
    await openStandingStill("notices");
    await button(still.locator("#notices"), "success").click();
    const toast = still.locator(".mivo-toasts [role=status]");
    // The toast's time runs only while it is left alone: 4000 ms here and 1900 ms at the end make
    // 5900, when it must still be there; 200 more make 6100, when it must be gone. The 20 seconds
    // under pointer or focus do not count.
    await still.clock.runFor(4000);
    await toast.hover();
    await still.clock.runFor(10_000);
    // Focus comes before the pointer leaves, so that there is no moment without either.
    await button(toast, "Close").focus();
    await still.mouse.move(0, 0);
    await still.clock.runFor(10_000);
    await button(still.locator("#notices"), "lift").focus();
    await still.clock.runFor(1900);
    expect(await toast.count()).toBe(1);
    await still.clock.runFor(200);
    expect(await toast.count()).toBe(0);
  });
});

describe("window controls", () => {
  it("can be pressed above a dialog, and are no stop of the Tab key", async () => {
    const framed = await gallery.newPage({ userAgent: "Windows" });
    // Runs before the page's own scripts, so the page finds the bridge when it loads. `sent`
    // collects the commands in their order.
    await framed.addInitScript(() => {
      const sent: unknown[] = [];
      const windowControl = async (command: unknown) => sent.push(command);
      Object.assign(window, { sent, mivo: { features: { windowControls: true }, windowControl } });
    });
    await framed.goto(galleryAddress({ only: ["dialogs", "chrome"] }));
    await button(framed, "confirm").click();
    const dialog = framed.getByRole("dialog");
    for (const key of ["Tab", "Tab"]) await framed.keyboard.press(key);
    expect(await framed.locator(":focus").textContent()).toBe("Cancel");
    // While the dialog is open the controls are found inside it; once it has closed, in a popover
    // right under the body.
    await button(dialog, "Minimise").click();
    await framed.keyboard.press("Escape");
    await dialog.waitFor({ state: "detached" });
    await framed.locator("body > [popover]").getByRole("button", { name: "Close" }).click();
    expect(await framed.evaluate(() => Reflect.get(window, "sent"))).toEqual(["minimise", "close"]);
    await framed.close();
  });
});

describe("form controls", () => {
  it("move a choice among segments with the arrow keys, round both ends", async () => {
    await open(["fields"]);
    const group = page.getByRole("radiogroup", { name: "Appearance" }).first();
    await group.getByRole("radio", { name: "Match system" }).focus();
    // Left from the first segment leads round to the last, and choosing goes along with the focus.
    await press("ArrowLeft");
    expect(await focused().textContent()).toBe("Dark");
    expect(await focused().getAttribute("aria-checked")).toBe("true");
    await press("ArrowDown", "Tab");
    // One stop for the whole group.
    expect(await group.locator(":focus").count()).toBe(0);
  });

  it("explain a switch that is off limits, until Escape", async () => {
    await open(["fields"]);
    const explained = page.getByRole("group", { name: "Notifications" });
    // The group around the switch takes the focus, as the switch itself is off limits.
    await explained.focus();
    const tooltip = explained.getByRole("tooltip");
    await tooltip.waitFor();
    await press("Escape");
    expect(await tooltip.count()).toBe(0);
    // Escape hides the explanation only for that time: pointing at the group brings it back.
    await explained.hover();
    await tooltip.waitFor();
  });

  it("hear of the same file chosen again", async () => {
    await open(["fields"]);
    const files = page.locator("#fields output");
    const choose = page.locator("#fields input[type=file]");
    // "a.txt" is chosen in both rounds. The input has to be empty after each, or the browser could
    // take the same choice for no change.
    for (const names of [["a.txt", "b.txt"], ["a.txt"]]) {
      await choose.setInputFiles(
        names.map((name) => ({ name, mimeType: "text/plain", buffer: Buffer.from(name) })),
      );
      expect(await files.textContent()).toBe(String(names.length));
      expect(await choose.inputValue()).toBe("");
    }
  });
});

describe("tabs", () => {
  it("bring the selected one into view without scrolling the page", async () => {
    await open(["rows"]);
    // Comes after `open`, which sets the width back to 900.
    await page.setViewportSize({ width: 400, height: 700 });
    const tab = page.getByRole("tab").last();
    const strip = page.getByRole("tablist");
    await strip.scrollIntoViewIfNeeded();
    const top = await page.evaluate(() => scrollY);
    // Clicks from within the page, because Playwright's own click would scroll the tab into view
    // and so do what is being tested.
    await tab.evaluate((element) => (element as HTMLElement).click());
    const [tabBox, stripBox] = [await tab.boundingBox(), await strip.boundingBox()];
    // One pixel of tolerance for fractions in the layout.
    expect((tabBox?.x ?? 0) + (tabBox?.width ?? 0)).toBeLessThanOrEqual(
      (stripBox?.x ?? 0) + (stripBox?.width ?? 0) + 1,
    );
    expect(await page.evaluate(() => scrollY)).toBe(top);
  });
});

describe("the read-only copy", () => {
  it("leaves only what changes nothing", async () => {
    await open(["buttons", "menus", "fields"], { readOnly: true });
    const enabled = await page.locator("#buttons button:enabled, #buttons a").allTextContents();
    expect(enabled).toEqual(["Close", "All projects"]);
    const usable = await page
      .locator("#fields :is(input, select, textarea):enabled:visible")
      .evaluateAll((controls) =>
        controls.map(
          (control) => control.ariaLabel ?? (control as HTMLInputElement).labels?.[0]?.textContent,
        ),
      );
    // Sorted and without repeats, so the order and number of samples in the gallery do not matter.
    expect([...new Set(usable)].sort()).toEqual([
      "Language",
      "Region",
      "Search chats and messages",
      "Start Mivo when I sign in",
      "State",
      "a",
      "b",
    ]);
    // The menu still opens in a read-only page, and focus skips the disabled items.
    await page.locator("#menus [aria-haspopup]").first().click();
    expect(await page.locator("[role=menuitem]:enabled").allTextContents()).toEqual(["Copy folder path"]);
    expect(await focused().textContent()).toBe("Copy folder path");
  });
});

describe("buttons", () => {
  it("keep their width and focus while busy, and count no press then", async () => {
    await openStandingStill("buttons");
    // The page would take a bridge that is there before it is drawn for a whole one.
    await still.evaluate(() => {
      const counted: unknown[] = [];
      const telemetry = async (request: unknown) => counted.push(request);
      Object.assign(window, { counted, mivo: { telemetry } });
    });
    const saving = button(still.locator("#buttons"), "Save").and(still.locator(":has(.grid)"));
    const width = (await saving.boundingBox())?.width;
    await saving.focus();
    // The first Enter starts the work and the other two meet a busy button.
    for (let time = 0; time < 3; time++) await still.keyboard.press("Enter");
    // Found by focus and not by name, which proves at the same time that the button kept it.
    const pressed = still.locator(":focus");
    expect(await pressed.getAttribute("aria-disabled")).toBe("true");
    expect((await pressed.boundingBox())?.width).toBe(width);
    // The array has to match in length too, so three presses must have left exactly one entry.
    expect(await still.evaluate(() => Reflect.get(window, "counted"))).toMatchObject([
      { type: "usage", kind: "action", feature: "common.save" },
    ]);
  });
});

describe("the theme", () => {
  it("follows the system until the person chooses one", async () => {
    await open(["buttons"], { theme: "system" });
    const canvas = () => page.evaluate(() => getComputedStyle(document.body).backgroundColor);
    const [dark, light] = ["rgb(15, 15, 15)", "rgb(255, 255, 255)"];
    await page.emulateMedia({ colorScheme: "dark" });
    // Polled, as the new scheme need not have reached the page's styles at once.
    await expect.poll(canvas).toBe(dark);
    await page.emulateMedia({ colorScheme: "light" });
    await expect.poll(canvas).toBe(light);

    // The system is light at this point, so the dark canvas can only come from the choice.
    await button(page, "system").click();
    await page.getByRole("menuitemradio", { name: "dark" }).click();
    expect(await canvas()).toBe(dark);
    // Loads the page without a theme in its address: the choice has to have been remembered.
    await page.goto(page.url().replace("theme=system", ""));
    expect(await canvas()).toBe(dark);
  });
});
