import { expect, it, vi } from "vitest";
import { createDesktopNotices } from "./desktop-notices";
import { PROGRAM, type Signal, startTestBus } from "./testing-bus";

it("shows notifications in the application's name, hears what becomes of them, and tells where there are none", async () => {
  const calls: unknown[] = [];
  let count = 40;
  const { environment } = await startTestBus((name, values) => {
    if (name === "GetCapabilities") return { body: ["as", ["actions", "body-markup"]] };
    calls.push([name, ...values]);
    if (name === "CloseNotification") return {};
    const number = ++count;
    const tell = (member: string, types: string, ...body: unknown[]) => ({
      body: ["u", number] as const,
      after: (signal: Signal) =>
        signal(PROGRAM, "/org/freedesktop/Notifications", member, types, number, ...body),
    });
    if (values[3] === "Click") return tell("ActionInvoked", "us", "default");
    return values[3] === "Close" ? tell("NotificationClosed", "uu", 2) : { body: ["u", number] };
  });
  const onEnd = vi.fn();
  const options = { name: "Mivo", icon: "/icon.png", entry: () => "mivo", onEnd };
  const notices = createDesktopNotices({ ...options, environment });

  expect(await notices.show(1, "Click", "<b>1 & 2</b>")).toBe(true);
  await notices.show(2, "Close", "");
  await vi.waitFor(() =>
    expect(onEnd.mock.calls).toEqual([
      ["click", 1],
      ["close", 2],
    ]),
  );
  // Closed before the desktop has shown it.
  void notices.show(3, "Ana uses your computer", "");
  await notices.close(3);
  const text = "&#60;b&#62;1 &#38; 2&#60;/b&#62;";
  const hints = { "desktop-entry": "mivo" };
  expect(calls[0]).toEqual(["Notify", "Mivo", 0, "/icon.png", "Click", text, ["default", ""], hints, -1]);
  expect(calls.at(-1)).toEqual(["CloseNotification", 43]);

  const nowhere = createDesktopNotices({ ...options, environment: {} });
  expect(await nowhere.show(1, "Click", "")).toBe(false);
  expect(await nowhere.close(1)).toBe(false);
});
