import { engineDocsUrl, VIBE_DOCS_ANCHOR } from "@mivo/shared/engines/docs";
import type { EngineId } from "@mivo/shared/records/product-fields";
import type { EngineSettings, EngineSite } from "../app/build-settings";
import { currentLocale } from "../app/locale";

// Where each AI app comes from.

/** The longest that an app may take to install, whichever way it comes. */
export const ENGINE_INSTALL_TIMEOUT_MS = 600_000;

/** The systems that differ here; every other one is taken for Linux. */
export type PlatformFamily = "win32" | "darwin" | "linux";

export const platformFamily = (platform: NodeJS.Platform): PlatformFamily =>
  platform === "win32" || platform === "darwin" ? platform : "linux";

/** Antigravity has a pinned download of its own. */
export type PlannedEngine = Exclude<EngineId, "antigravity">;

/** The ways to install an AI app on a platform, in the order in which they are tried. */
interface InstallPlan {
  readonly winget: string | null;
  /** Only where a script is known that may be run. */
  readonly script: string | null;
  /** Where the person can finish by hand. */
  readonly setupPage: string;
}

type SitePath = readonly [site: EngineSite, path: string];

interface EngineSource {
  readonly winget?: string;
  readonly scripts: Readonly<Partial<Record<PlatformFamily, SitePath>>>;
  /** What a script's final address begins with. */
  readonly origins: readonly SitePath[];
  readonly setupPage: SitePath | null;
}

const everywhereElse = (script: SitePath) => ({ darwin: script, linux: script });

const SOURCES: Readonly<Record<PlannedEngine, EngineSource>> = {
  claude: {
    winget: "Anthropic.ClaudeCode",
    scripts: {
      win32: ["claude", "/install.ps1"],
      darwin: ["claudeDownloads", "/claude-code-releases/bootstrap.sh"],
      linux: ["claude", "/install.sh"],
    },
    origins: [
      ["claude", "/"],
      ["claudeDownloads", "/"],
    ],
    setupPage: ["claudeDocs", "/docs/en/setup"],
  },
  codex: {
    winget: "OpenAI.Codex",
    scripts: {
      win32: ["chatgpt", "/codex/install.ps1"],
      ...everywhereElse(["chatgpt", "/codex/install.sh"]),
    },
    origins: [
      ["chatgpt", "/"],
      ["codexReleases", "/"],
    ],
    setupPage: ["openaiDevelopers", "/codex/cli"],
  },
  copilot: {
    winget: "GitHub.Copilot",
    scripts: everywhereElse(["githubLinks", "/copilot-install"]),
    origins: [
      ["githubLinks", "/"],
      ["githubFiles", "/github/copilot-cli/"],
    ],
    setupPage: ["githubDocs", "/en/copilot/how-tos/set-up/install-copilot-cli"],
  },
  cursor: {
    scripts: { win32: ["cursor", "/install?win32=true"], ...everywhereElse(["cursor", "/install"]) },
    origins: [["cursor", "/"]],
    setupPage: ["cursor", "/docs/cli/installation"],
  },
  opencode: {
    winget: "Anomaly.OpenCode",
    scripts: everywhereElse(["opencode", "/v2/install"]),
    origins: [
      ["opencode", "/"],
      ["githubFiles", "/anomalyco/opencode/"],
    ],
    setupPage: ["opencode", "/docs/"],
  },
  vibe: { scripts: {}, origins: [], setupPage: null },
};

/** What this build knows of where AI apps come from. */
export interface EngineSources {
  plan(engine: PlannedEngine, platform: PlatformFamily): InstallPlan;
  isAllowedScriptOrigin(engine: PlannedEngine, address: string): boolean;
  /** Whether somebody has looked through the script with this SHA-256, so that it may be run. */
  isKnownScript(engine: PlannedEngine, digest: string): boolean;
}

export function engineSources({ sites, scriptDigests }: EngineSettings): EngineSources {
  const addressOf = ([site, path]: SitePath): string => sites[site] + path;
  const known = (engine: PlannedEngine) => scriptDigests[engine] ?? [];
  return {
    plan(engine, platform) {
      const { winget, scripts, setupPage } = SOURCES[engine];
      const script = known(engine).length > 0 ? scripts[platform] : undefined;
      return {
        winget: (platform === "win32" && winget) || null,
        script: script ? addressOf(script) : null,
        setupPage: setupPage ? addressOf(setupPage) : engineDocsUrl(VIBE_DOCS_ANCHOR, currentLocale()),
      };
    },
    isAllowedScriptOrigin: (engine, address) =>
      SOURCES[engine].origins.some((origin) => address.startsWith(addressOf(origin))),
    isKnownScript: (engine, digest) => known(engine).includes(digest),
  };
}
