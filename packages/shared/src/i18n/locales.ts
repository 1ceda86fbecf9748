import { z } from "zod";

/** The languages of the message catalogs. */
export const LOCALES = ["en", "pt-BR", "nb-NO"] as const;

export type Locale = (typeof LOCALES)[number];

/** A message key: two or more segments joined by dots, such as "chat.composer.send". */
export const CATALOGUE_KEY = /^[a-z][a-zA-Z0-9_]*(?:\.[a-z][a-zA-Z0-9_]*)+$/u;

/** What the page sends when its language changes. */
export const LocaleRequestSchema = z.strictObject({ locale: z.enum(LOCALES) });
