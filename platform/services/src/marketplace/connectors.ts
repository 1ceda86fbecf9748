/*
 * Serves a fixed catalog of connectors, searchable and in pages, and the picture of a single
 * entry. The rows of LISTED are turned into DIRECTORY once, when the module loads; the publisher's
 * kind, the picture and needs_key are worked out there. Both routes authorize the request first
 * and then only read DIRECTORY, so the order stays the same between requests and a plain offset is
 * enough as a cursor.
 */
import {
  CONNECTOR_REGISTRY_QUERY_LIMIT,
  type RegistryEntry,
  type RegistryPage,
} from "@mivo/shared/connectors/registry";
import type { Authorize } from "../authorize";
import { Refusal, type Route } from "../http";

const PAGE_ENTRIES = 20;

type Transport = RegistryEntry["transport"];
type Headers = Extract<Transport, { url: unknown }>["headers"];

/**
 * For a server at one fixed address. To change only the type, the empty headers have to be passed
 * as well, as the sse entries do. Entries whose address differs from user to user are written out
 * in full instead, with url null and needs_address true.
 */
const hosted = (url: string, headers: Headers = [], type: "http" | "sse" = "http"): Transport => ({
  type,
  url,
  headers,
  needs_address: false,
});
/**
 * For a package that is run over stdio. Without a version the key is left out altogether instead
 * of being set to undefined.
 */
const local = (registry: "npm" | "pypi", name: string, version?: string): Transport => ({
  type: "stdio",
  registry,
  package: name,
  ...(version && { version }),
});

/**
 * Four strings in a row are told apart by place alone, so two swapped ones still compile. The id
 * has to be unique, because a picture is looked up by it and the first match wins; it also decides
 * the colour.
 */
type Listed = readonly [id: string, name: string, description: string, publisher: string, Transport];

/** Connectors that can really be added: open ones, ones with a sign-in or a key, ones that run on this computer. */
const LISTED: readonly Listed[] = [
  [
    "asana",
    "Asana",
    "Find tasks and projects, and keep them up to date.",
    "asana.com",
    hosted("https://mcp.asana.com/sse", [], "sse"),
  ],
  [
    "atlassian",
    "Atlassian",
    "Search and write Jira issues and Confluence pages.",
    "atlassian.com",
    hosted("https://mcp.atlassian.com/v1/sse", [], "sse"),
  ],
  ["canva", "Canva", "Find, make and export designs.", "canva.com", hosted("https://mcp.canva.com/mcp")],
  [
    "cloudflare-docs",
    "Cloudflare documentation",
    "Look up how Cloudflare works.",
    "cloudflare.com",
    hosted("https://docs.mcp.cloudflare.com/mcp"),
  ],
  [
    "context7",
    "Context7",
    "Up-to-date documentation of software libraries.",
    "upstash on GitHub",
    hosted("https://mcp.context7.com/mcp"),
  ],
  [
    "deepwiki",
    "DeepWiki",
    "Ask questions about any public code repository.",
    "deepwiki.com",
    hosted("https://mcp.deepwiki.com/mcp"),
  ],
  [
    "everything",
    "Everything",
    "One of each thing that a connector can do, to try it out.",
    "modelcontextprotocol on GitHub",
    local("npm", "@modelcontextprotocol/server-everything"),
  ],
  [
    "fetch",
    "Fetch",
    "Read web pages as plain text, on this computer.",
    "modelcontextprotocol on GitHub",
    local("pypi", "mcp-server-fetch"),
  ],
  [
    "github",
    "GitHub",
    "Read and change repositories, issues and pull requests.",
    "GitHub",
    hosted("https://api.githubcopilot.com/mcp/", [
      {
        name: "Authorization",
        secret: true,
        required: true,
        scheme: "Bearer",
        description: "A personal access token",
      },
    ]),
  ],
  [
    "hugging-face",
    "Hugging Face",
    "Find models, data sets and papers.",
    "huggingface.co",
    hosted("https://huggingface.co/mcp"),
  ],
  [
    "intercom",
    "Intercom",
    "Read what customers write and what they were told.",
    "intercom.com",
    hosted("https://mcp.intercom.com/mcp"),
  ],
  [
    "linear",
    "Linear",
    "Find, write and update issues and projects.",
    "Linear",
    hosted("https://mcp.linear.app/mcp"),
  ],
  [
    "memory",
    "Memory",
    "Keep people, things and how they belong together, on this computer.",
    "modelcontextprotocol on GitHub",
    local("npm", "@modelcontextprotocol/server-memory", "2026.8.31"),
  ],
  [
    "monday",
    "monday.com",
    "Read and update boards, items and their owners.",
    "monday.com",
    hosted("https://mcp.monday.com/mcp"),
  ],
  [
    "notion",
    "Notion",
    "Search, read and write pages and databases.",
    "Notion",
    hosted("https://mcp.notion.com/mcp"),
  ],
  [
    "paypal",
    "PayPal",
    "Write invoices and look up payments.",
    "paypal.com",
    hosted("https://mcp.paypal.com/mcp"),
  ],
  [
    "playwright",
    "Playwright",
    "Open web pages in a browser of its own, click and type, on this computer.",
    "microsoft on GitHub",
    local("npm", "@playwright/mcp"),
  ],
  [
    "sentry",
    "Sentry",
    "Look into the faults of an application.",
    "sentry.io",
    hosted("https://mcp.sentry.dev/mcp"),
  ],
  [
    "shopify",
    "Shopify storefront",
    "Search a shop's products and answer questions about them.",
    "shopify.com",
    {
      type: "http",
      url: null,
      needs_address: true,
      headers: [],
      address_template: {
        url: "https://{shop}.myshopify.com/api/mcp",
        variables: [{ name: "shop", description: "The shop's name, as in name.myshopify.com" }],
      },
    },
  ],
  [
    "stripe",
    "Stripe",
    "Look up customers, payments and invoices.",
    "stripe.com",
    hosted("https://mcp.stripe.com"),
  ],
  [
    "time",
    "Time",
    "What time it is anywhere, on this computer.",
    "modelcontextprotocol on GitHub",
    local("pypi", "mcp-server-time"),
  ],
  [
    "vercel",
    "Vercel",
    "Read the logs of deployments and what they were made of.",
    "vercel.com",
    hosted("https://mcp.vercel.com"),
  ],
  [
    "zapier",
    "Zapier",
    "Set off what you have automated in thousands of apps.",
    "Zapier",
    {
      type: "http",
      url: null,
      needs_address: true,
      headers: [],
      address_instructions: "Add an MCP server in your Zapier account and copy its address.",
    },
  ],
];

/**
 * The ending is tried before the dot: "upstash on GitHub" becomes kind github with the name
 * "upstash", "asana.com" a domain and "Linear" a brand. Plain "GitHub" lacks the ending and is a
 * brand too.
 */
const publisherOf = (name: string): RegistryEntry["publisher"] => {
  if (name.endsWith(" on GitHub")) return { kind: "github", name: name.replace(" on GitHub", "") };
  return { kind: name.includes(".") ? "domain" : "brand", name };
};

/**
 * Has to stand below publisherOf, a const that cannot be used before its line has run; drawInitial
 * is a function declaration and may come later. needs_key is true only if a header is secret, and
 * a stdio transport has no headers, hence the test for the property first.
 */
const DIRECTORY: readonly RegistryEntry[] = LISTED.map(([id, name, description, publisher, transport]) => ({
  id,
  name,
  description,
  transport,
  publisher: publisherOf(publisher),
  avatar: drawInitial({ id, name }),
  needs_key: "headers" in transport && transport.headers.some(({ secret }) => secret),
}));

/** The first letter of a name on a colour of its own. */
function drawInitial({ id, name }: Pick<RegistryEntry, "id" | "name">): string {
  // The remainder keeps the sum a hue from 0 to 359, and the same id gets the same colour each
  // time. For "time" it goes 116, 101, 0, 101.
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
        // Without q the query is empty, which every text includes, so it filters nothing out.
        const query = (searchParams.get("q") ?? "").trim().toLowerCase();
        const start = Number(searchParams.get("cursor") ?? 0);
        // A cursor such as "abc" becomes NaN and is refused, as is a fraction. One past the end is
        // accepted and gives an empty page with no next cursor.
        if (query.length > CONNECTOR_REGISTRY_QUERY_LIMIT || !Number.isSafeInteger(start) || start < 0)
          throw new Refusal(400, "invalid_params");
        // Filtered before slicing, so the cursor counts matches and not rows of the directory. It
        // fits only a request with the same q and local.
        const found = DIRECTORY.filter(
          ({ name, description, transport }) =>
            (transport.type !== "stdio" || searchParams.get("local") === "1") &&
            `${name} ${description}`.toLowerCase().includes(query),
        );
        // With local=1 and no query there are 23 matches: the first page has 20 and the cursor
        // "20", the second has 3 and null.
        const end = start + PAGE_ENTRIES;
        const body: RegistryPage = {
          entries: found.slice(start, end),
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
        // Searches the whole directory, so the picture of a stdio entry is found without local=1.
        const entry = DIRECTORY.find(({ id }) => id === request.url.searchParams.get("id"));
        if (!entry) throw new Refusal(404, "not_found");
        return { body: { avatar: entry.avatar } };
      },
    },
  ];
}
