import type { PersonSide } from "@mivo/shared/coworkers/instructions/assemble";
import type { Locale } from "@mivo/shared/i18n/locales";
import { type ClientViewCapability, ClientViewCapabilitySchema } from "@mivo/shared/records/product-fields";
import type { RuntimeContext } from "../context";

const COLLECTION = "_client_view";
const ID = "last";

const lastView = ({ records }: Pick<RuntimeContext, "records">): ClientViewCapability | null =>
  records.own(COLLECTION, ID, ClientViewCapabilitySchema)?.value ?? null;

/** Keeps what the person's page says of itself with each message. */
export function noteClientView(
  { records }: Pick<RuntimeContext, "records">,
  page: { readonly locale: string; readonly views: boolean } | undefined,
): void {
  const view = ClientViewCapabilitySchema.safeParse({ locale: page?.locale, available: page?.views });
  if (!view.success) return;
  const known = lastView({ records });
  if (known?.available !== view.data.available || known.locale !== view.data.locale)
    records.put(COLLECTION, ID, view.data);
}

const BY_LANGUAGE: Readonly<Record<string, Locale>> = { nb: "nb-NO", nn: "nb-NO", no: "nb-NO", pt: "pt-BR" };

/** In which of Mivo's languages the texts are on a computer with this locale. */
export const textLocaleFor = (systemLocale: string | null): Locale =>
  BY_LANGUAGE[systemLocale?.slice(0, 2) ?? ""] ?? "en";

/** What the person has before them, as far as it is known without their page. */
export function personSideOf(context: Pick<RuntimeContext, "records" | "desktop">): PersonSide {
  const view = lastView(context);
  return {
    locale: view?.locale ?? textLocaleFor(context.desktop.systemLocale),
    canChangeMode: true,
    viewsAvailable: view?.available ?? false,
  };
}
