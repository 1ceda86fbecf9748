import { handOffOf } from "../hand-off";
import { LESSON, learnFrom } from "../learning";
import { limitPatterns } from "../limit-rules";
import { change } from "./change-file";
import type { Scene } from "./scene";

const GREETINGS: Readonly<Record<string, string>> = {
  Norwegian: "Hei! Hva vil du snakke om?",
  Brazilian: "Olá! Sobre o que você quer conversar?",
};

/** Answers to messages that Mivo writes itself. */
export const FROM_MIVO: readonly Scene[] = [
  {
    usage: "The person wants to change something about you …",
    shows: "the opening of a chat in which you change a coworker",
    pattern: /^The person wants to change something about you or your work\.$/,
    play: (turn) => turn.say("What would you like me to do differently?"),
  },
  {
    usage: "In your opening reply, …",
    shows: "the opening of a chat in which you teach a coworker, or get to know it",
    pattern: /^In your opening reply, .*?(teach you)?\.$/,
    play: (turn, [, teach]) =>
      turn.say(teach ? "Which task would you like to teach me?" : "Hello! What can I do for you?"),
  },
  {
    usage: "The person just started a Brainstorm voice chat …",
    shows: "the greeting at the start of a call, in its language",
    pattern: /^The person just started a Brainstorm voice chat\b.*\bSpeak (\w+)/,
    play: (turn, [, language = ""]) =>
      turn.say(GREETINGS[language] ?? "Hello! What would you like to talk about?"),
  },
  {
    usage: 'The rule is "<text>"',
    shows: "what a hard limit with this text keeps coworkers from, as patterns",
    pattern: /^The rule is (".*")$/i,
    play: (turn, [, rule = '""']) => turn.say(limitPatterns(JSON.parse(rule))),
  },
  {
    usage: "The chat is [{…}]",
    shows: "the hand-off of that chat to another AI app",
    pattern: /^The chat is (\[.*\])$/i,
    // Nobody watches it being written.
    play: (turn, [, chat = "[]"]) => turn.sayWords([handOffOf(chat)], 1000),
  },
  {
    usage: "remember to …, always …, never …, next time in <task>: …",
    shows: "something that the coworker has learned a while after the work is over",
    pattern: LESSON,
    play: (turn) => turn.say("I will keep that in mind."),
  },
  {
    usage: "Review the work in the Runtime session <id> and update your files.",
    shows: "how the coworker learns from that work",
    pattern: /^Review the work in the Runtime session \S+ and update your files\.$/,
    async play(turn) {
      const changes = learnFrom(turn.told());
      for (const { file, next } of changes) await change(turn, "write", file, next);
      await turn.say(changes.length > 0 ? "I have learned something." : "There was nothing new to learn.");
    },
  },
];
