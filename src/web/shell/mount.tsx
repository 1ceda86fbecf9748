import { StrictMode, useEffect, useState } from "react";
import { createRoot } from "react-dom/client";
import { installLanguage } from "../i18n/language";
import { useI18n } from "../i18n/use-i18n";
import { readAppVersion, watchPower } from "../runtime/bridge";
import { MascotIllustration } from "../ui/mascot/pictures";
import { initTheme } from "../ui/theme";
import { bindWindowState } from "./window-state";

/** Draws the page into its window. */
export function mountApp(window: Window) {
  const { document, localStorage } = window;
  initTheme(document, localStorage);
  installLanguage(window, localStorage);
  bindWindowState(document);
  watchPower(document);
  const root = document.getElementById("root");
  if (!root) throw new Error("The page has no root element.");
  createRoot(root).render(
    <StrictMode>
      <AppRoot />
    </StrictMode>,
  );
}

function AppRoot() {
  const { text } = useI18n();
  const [version, setVersion] = useState<string | null>(null);
  useEffect(() => {
    void readAppVersion().then(setVersion);
  }, []);
  return (
    <main className="flex h-full flex-col items-center justify-center gap-space-8 bg-canvas">
      <MascotIllustration pose="waving" size="lgAuto" />
      <h1 className="font-strong text-display tracking-display">{text("app.name")}</h1>
      <p className="min-h-space-20 text-caption text-secondary">{version}</p>
    </main>
  );
}
