import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { client, type NewSessionRequest, type SessionUpdate } from "@agentclientprotocol/sdk";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { createScriptedAgent } from "./agent";
import { changeCondition, putApp } from "./condition";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "ai-apps-"));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

type Choice = "allow" | "always" | "reject";

/** A client that has opened a session; it answers each request for permission with the next choice. */
async function start({ choices = [] as Choice[], sessionId = "" } = {}) {
  const updates: SessionUpdate[] = [];
  const asked: string[] = [];
  const connection = client()
    .onNotification("session/update", ({ params }) => {
      updates.push(params.update);
    })
    .onRequest("session/request_permission", ({ params }) => {
      asked.push(params.toolCall.title ?? "");
      return { outcome: { outcome: "selected", optionId: choices.shift() ?? "reject" } };
    })
    .onRequest("elicitation/create", () => ({ action: "accept", content: { answer: "Blue" } }))
    .connect(createScriptedAgent({ app: "claude", stateFolder: join(folder, "state") }));
  const { agent } = connection;
  await agent.request("initialize", {
    protocolVersion: 1,
    clientCapabilities: { elicitation: { form: {} } },
  });
  const where: NewSessionRequest = { cwd: folder, mcpServers: [] };
  const id = sessionId || (await agent.request("session/new", where)).sessionId;
  if (sessionId) await agent.request("session/load", { ...where, sessionId });
  return {
    agent,
    sessionId: id,
    updates,
    asked,
    close: () => connection.close(),
    say: (text: string) =>
      agent.request("session/prompt", { sessionId: id, prompt: [{ type: "text", text }] }),
    said: () =>
      updates
        .map((update) =>
          update.sessionUpdate === "agent_message_chunk" && update.content.type === "text"
            ? update.content.text
            : "",
        )
        .join(""),
  };
}

describe("scripted agent", () => {
  it("really changes a file and shows the difference, once it may", async () => {
    writeFileSync(join(folder, "notes.txt"), "one\n");
    const app = await start({ choices: ["reject", "allow"] });
    await app.say("edit notes.txt: two");
    expect(readFileSync(join(folder, "notes.txt"), "utf8")).toBe("one\n");
    await app.say("edit notes.txt: two");
    expect(readFileSync(join(folder, "notes.txt"), "utf8")).toBe("one\ntwo\n");
    expect(app.asked).toHaveLength(2);
    expect(app.updates).toContainEqual(
      expect.objectContaining({
        status: "completed",
        content: [{ type: "diff", path: join(folder, "notes.txt"), oldText: "one\n", newText: "one\ntwo\n" }],
      }),
    );
  });

  it("plays several lines in turn, and asks for nothing once it is always allowed", async () => {
    const app = await start({ choices: ["always"] });
    await app.say("run echo hello > a.txt\nsearch hello\ndelete a.txt\nquestion");
    expect(app.asked).toHaveLength(1);
    expect(app.said()).toContain("in one place");
    expect(app.said()).toContain("You chose **Blue**");
  });

  it("stops at once, and answers a message that arrives meanwhile instead", async () => {
    const app = await start();
    const stopped = app.say("wait");
    await vi.waitFor(() => expect(app.said()).toBe("I am working on it. "));
    await app.agent.notify("session/cancel", { sessionId: app.sessionId });
    expect(await stopped).toEqual({ stopReason: "cancelled" });
    const steered = app.say("wait");
    await vi.waitFor(() => expect(app.said()).toBe("I am working on it. ".repeat(2)));
    expect(await app.say("say something else")).toEqual({ stopReason: "end_turn" });
    expect(await steered).toEqual({ stopReason: "end_turn" });
    expect(app.said()).toContain("something else");
  });

  it("loads a session again with all that was said, in whole texts", async () => {
    const first = await start();
    await first.say("say good morning, everybody");
    first.close();
    const again = await start({ sessionId: first.sessionId });
    expect(again.said()).toBe("good morning, everybody");
    expect(again.updates).toHaveLength(2);
  });

  it.each([
    ["refuse", { stopReason: "refusal" }],
    ["limit 5 minutes", { code: -32603, message: expect.stringMatching(/usage limit.*resets at/) }],
    ["signed out", { code: -32000, message: "Failed to authenticate. Please run /login" }],
  ])("ends %j as an app would", async (message, outcome) => {
    const app = await start();
    expect(await app.say(message).catch((error) => error)).toMatchObject(outcome);
  });

  it.each([
    ["signed out", { code: -32000 }],
    ["used up", { data: { reason: "usage_limit", resets_at: expect.any(Number) } }],
    ["offline", { message: expect.stringContaining("Unable to connect") }],
    ["outdated", { message: expect.stringContaining("too old") }],
  ])("can be %s from the middle of its work on, until it is well again", async (state, failure) => {
    const app = await start();
    await expect(app.say(`say hello\nbe ${state}\nsay more`)).rejects.toMatchObject(failure);
    expect(app.said()).toBe("hello");
    await expect(app.say("say more")).rejects.toMatchObject(failure);
    await app.say("be well\nsay again");
    expect(app.said()).toMatch(/^hello.*again$/);
  });

  it("breaks in the middle of an answer, and gives it once it is repaired", async () => {
    const app = await start();
    const state = join(folder, "state");
    const answer = app.say("wait");
    await vi.waitFor(() => expect(app.said()).toContain("I am working on it."));
    putApp(state, "claude", "broken");
    await expect(answer).rejects.toThrow("Claude Code is broken");
    await expect(app.say("say more")).rejects.toThrow("Claude Code is broken");
    putApp(state, "claude", "well");
    await app.say("say more");
    expect(app.said()).toMatch(/it\. more$/);
  });

  it("follows the condition that it is set to", async () => {
    const app = await start();
    changeCondition(join(folder, "state"), "claude", { limited_until: "2030-01-01T00:00:00.000Z" });
    await expect(app.say("help")).rejects.toMatchObject({ data: { resets_at: Date.UTC(2030, 0) } });
    putApp(join(folder, "state"), "claude", "used up for now");
    await expect(app.say("help")).rejects.toMatchObject({ data: { resets_at: null } });
    changeCondition(join(folder, "state"), "claude", { signed_in: false });
    await expect(start()).rejects.toMatchObject({ code: -32000 });
  });
});
