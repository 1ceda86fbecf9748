import {
  CONNECTOR_REGISTRY_QUERY_LIMIT,
  type RegistryEntry,
  type RegistryPage,
} from "@mivo/shared/connectors/registry";
import type { Authorize } from "../authorize";
import { Refusal, type Route } from "../http";

const PAGE_ENTRIES = 20;

const hosted = (
  url: string,
  headers: Extract<RegistryEntry["transport"], { url: unknown }>["headers"] = [],
) => ({ type: "http", url, needs_address: false, headers }) as const;
const local = (name: string, version: string) =>
  ({ type: "stdio", registry: "npm", package: name, version }) as const;

/** Connectors that can really be added: open ones, ones with a sign-in or a key, ones that run on this computer. */
const DIRECTORY: readonly Omit<RegistryEntry, "avatar">[] = [
  {
    id: "deepwiki",
    name: "DeepWiki",
    description: "Ask questions about any public code repository.",
    publisher: { kind: "domain", name: "deepwiki.com" },
    needs_key: false,
    transport: hosted("https://mcp.deepwiki.com/mcp"),
  },
  {
    id: "github",
    name: "GitHub",
    description: "Read and change repositories, issues and pull requests.",
    publisher: { kind: "brand", name: "GitHub" },
    needs_key: true,
    transport: hosted("https://api.githubcopilot.com/mcp/", [
      {
        ...{ name: "Authorization", secret: true, required: true, scheme: "Bearer" },
        description: "A personal access token",
      },
    ]),
  },
  {
    id: "linear",
    name: "Linear",
    description: "Find, write and update issues and projects.",
    publisher: { kind: "brand", name: "Linear" },
    needs_key: false,
    transport: hosted("https://mcp.linear.app/mcp"),
  },
  {
    id: "memory",
    name: "Memory",
    description: "Keep people, things and how they belong together, on this computer.",
    publisher: { kind: "github", name: "modelcontextprotocol" },
    needs_key: false,
    transport: local("@modelcontextprotocol/server-memory", "2026.8.31"),
  },
  {
    id: "notion",
    name: "Notion",
    description: "Search, read and write pages and databases.",
    publisher: { kind: "brand", name: "Notion" },
    needs_key: false,
    transport: hosted("https://mcp.notion.com/mcp"),
  },
];

/** The first letter of a name on a colour of its own. */
function drawInitial({ id, name }: Pick<RegistryEntry, "id" | "name">): string {
  const hue = [...id].reduce((sum, letter) => (sum * 31 + letter.charCodeAt(0)) % 360, 0);
  const picture = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 32 32"><rect width="32" height="32" rx="7" fill="hsl(${hue} 55% 42%)"/><text x="16" y="22" text-anchor="middle" font-family="system-ui,sans-serif" font-size="17" font-weight="600" fill="#fff">${name.charAt(0)}</text></svg>`;
  return `data:image/svg+xml;base64,${Buffer.from(picture).toString("base64")}`;
}

/** The catalog of connectors. */
export function connectorRoutes(authorize: Authorize): readonly Route[] {
  return [
    {
      method: "GET",
      path: "/connectors/directory",
      async handle(request) {
        await authorize(request);
        const { searchParams } = request.url;
        const query = (searchParams.get("q") ?? "").trim().toLowerCase();
        const start = Number(searchParams.get("cursor") ?? 0);
        if (query.length > CONNECTOR_REGISTRY_QUERY_LIMIT || !Number.isSafeInteger(start) || start < 0)
          throw new Refusal(400, "invalid_params");
        const found = DIRECTORY.filter(
          ({ name, description, transport }) =>
            (transport.type !== "stdio" || searchParams.get("local") === "1") &&
            `${name} ${description}`.toLowerCase().includes(query),
        );
        const end = start + PAGE_ENTRIES;
        const body: RegistryPage = {
          entries: found.slice(start, end).map((entry) => ({ ...entry, avatar: null })),
          next_cursor: end < found.length ? String(end) : null,
        };
        return { body };
      },
    },
    {
      method: "GET",
      path: "/connectors/directory/avatar",
      async handle(request) {
        await authorize(request);
        const entry = DIRECTORY.find(({ id }) => id === request.url.searchParams.get("id"));
        if (!entry) throw new Refusal(404, "not_found");
        return { body: { avatar: drawInitial(entry) } };
      },
    },
  ];
}
