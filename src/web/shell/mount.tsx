import { StrictMode, useEffect, useState } from "react";
import { createRoot } from "react-dom/client";
import { readAppVersion } from "../runtime/bridge";
import { initTheme } from "../ui/theme";

/** Draws the page into its document. */
export function mountApp(document: Document, storage: Storage) {
  initTheme(document, storage);
  const root = document.getElementById("root");
  if (!root) throw new Error("The page has no root element.");
  createRoot(root).render(
    <StrictMode>
      <AppRoot />
    </StrictMode>,
  );
}

function AppRoot() {
  const [version, setVersion] = useState<string | null>(null);
  useEffect(() => {
    void readAppVersion().then(setVersion);
  }, []);
  return (
    <main className="flex h-full flex-col items-center justify-center gap-space-8 bg-canvas">
      <h1 className="font-strong text-display tracking-display">Mivo</h1>
      <p className="min-h-space-20 text-caption text-secondary">{version}</p>
    </main>
  );
}
