import "../no-eval";
import { LOCALES } from "@mivo/shared/i18n/locales";
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { setTextLocale } from "../i18n/store";
import "../i18n/testing";
import { setReadOnly } from "../ui/read-only";
import "../styles.css";
import { initTheme, setTheme } from "../ui/theme";
import { installChatPreview } from "./chat-preview";
import { Gallery } from "./gallery";

// A picture or a test starts in the state it asks for: gallery.html?theme=light&locale=nb-NO&readOnly&only=menus
const wanted = new URLSearchParams(location.search);
const theme = wanted.get("theme");
initTheme(document, localStorage);
if (theme === "system" || theme === "light" || theme === "dark") setTheme(theme, localStorage, document);
setTextLocale(LOCALES.find((locale) => locale === wanted.get("locale")) ?? "en");
setReadOnly(wanted.has("readOnly"));

installChatPreview(window);

const root = document.getElementById("root");
if (root)
  createRoot(root).render(
    <StrictMode>
      <Gallery only={wanted.getAll("only")} />
    </StrictMode>,
  );
