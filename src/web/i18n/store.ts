/*
 * Holds the locale of the page's texts outside React, so that components and plain functions share
 * one value.
 */
import type { Locale } from "@mivo/shared/i18n/locales";
import { createExternalStore } from "@mivo/shared/stores/external-store";

/** The language of the page's texts. */
const textLocale = createExternalStore<Locale>("en");

export const getTextLocale = textLocale.getSnapshot;
export const subscribeTextLocale = textLocale.subscribe;
export const setTextLocale = textLocale.set;
