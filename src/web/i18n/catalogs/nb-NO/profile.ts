/*
 * Bokmål text for a teammate's profile, mainly the list of what was learned from recent work.
 */
import type { EN_PROFILE } from "../en/profile";
import type { Translation } from "../join";

/**
 * Partial allows gaps. The fromGoneChat text has no {chat} slot, because a deleted conversation is
 * described without its title; only {when} is filled.
 */
export const NB_PROFILE: Partial<Translation<typeof EN_PROFILE>> = {
  "profile.header.subtitle": "I {projects}",
  "profile.tabs.learned": "Lært",
  "profile.layer.everywhere": "I alle prosjekter",
  "profile.advanced.engineMenu": "KI-appen og modellen til {agent}",
  "profile.learned.title": "Lært av nylig arbeid",
  "profile.learned.habit": "Ny vane",
  "profile.learned.standard": "Ny standard",
  "profile.learned.task": "Oppdatert oppgave",
  "profile.learned.fromChat": "Fra «{chat}» · {when}",
  "profile.learned.fromGoneChat": "Fra en slettet samtale · {when}",
};
