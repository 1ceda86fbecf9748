import { createRoot } from "react-dom/client";
import { installBackNavigation } from "../src/web/router/back";
import { addLeaveGuard, runUnlessGuarded, useHasLeaveGuard } from "../src/web/router/leave-guards";
import * as router from "../src/web/router/router";

// A page with nothing but the router, for its test.

const guards = { addLeaveGuard, runUnlessGuarded, installBackNavigation };
const tools: typeof router & typeof guards = { ...router, ...guards };

declare global {
  interface Window {
    readonly router: typeof tools;
  }
}
Object.assign(window, { router: tools });

function Page() {
  const route = router.useRoute();
  const isGuarded = useHasLeaveGuard();
  return (
    <>
      <output>{JSON.stringify(route)}</output>
      <p>{isGuarded ? "Unsaved" : "Saved"}</p>
      <a href="#/projects">Projects</a>
      <a href="#/settings/about">About</a>
      <dialog>Open</dialog>
      <div title="Table" style={{ width: 300, overflowX: "auto" }}>
        <div style={{ width: 900, height: 100 }} />
      </div>
    </>
  );
}

const root = document.getElementById("root");
if (root) createRoot(root).render(<Page />);
