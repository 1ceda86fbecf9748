import { MAIN_PANE_MIN_WIDTH, PANEL_MIN_WIDTH, SIDEBAR_WIDTH } from "./pane-widths.ts";

/**
 * The page's visual constants. The stylesheet is generated from this table when the page is built
 * (stylesheet.ts); no colour, size or duration of the interface is written by hand anywhere else.
 */
export const DESIGN_TOKENS = {
  name: "Mivo Desktop",
  version: 1,
  color: {
    themes: [
      { id: "dark", name: "Dark" },
      { id: "light", name: "Light" },
    ],
    tokens: [
      {
        name: "bg-canvas",
        value: { dark: "#0f0f0f", light: "#ffffff" },
        usage: "main pane: chat thread, pages, first-run and sign-in screens",
      },
      {
        name: "bg-sidebar",
        value: { dark: "#141414", light: "#f7f7f6" },
        usage: "sidebar, collapsed rail, right-hand panels",
      },
      {
        name: "bg-surface",
        value: { dark: "#1a1a1a", light: "#fafafa" },
        usage: "cards, tool-call cards, inputs, the composer, list containers",
      },
      {
        name: "bg-raised",
        value: { dark: "#262626", light: "#efefee" },
        usage:
          "user chat bubble, avatars, selected navigation row, active phone tab, engine chips, neutral badges",
      },
      {
        name: "bg-cat-disc",
        value: "#efefee",
        usage:
          "disc behind a friend character's head used as a coworker avatar; the same in both themes, with a hairline of border-strong on light surfaces",
      },
      {
        name: "bg-overlay",
        value: { dark: "#141414", light: "#ffffff" },
        usage: "dialogs, menus, the rewind sheet; always together with shadow-overlay",
      },
      {
        name: "border-subtle",
        value: { dark: "#222222", light: "#e7e7e5" },
        usage:
          "dividers, outlines of cards and panels; decoration only, never the only sign that something can be used",
      },
      {
        name: "border-strong",
        value: { dark: "#333333", light: "#d4d4d2" },
        usage: "secondary button outline, dialog and menu edge, dashed helper-chat card",
      },
      {
        name: "accent-line",
        value: { dark: "rgba(245,165,36,0.35)", light: "rgba(245,165,36,0.55)" },
        usage: "amber outline of highlighted notices (account and update banners)",
      },
      {
        name: "border-control",
        value: { dark: "#737373", light: "#8a8a8a" },
        usage:
          "outline of text inputs, selection lists, the composer, unchecked radios, the active phone tab; at least 3.3:1 on bg-surface in both themes",
      },
      {
        name: "text-primary",
        value: { dark: "#e8e8e8", light: "#171717" },
        usage: "body copy and titles; at least 12:1 on every background token",
      },
      {
        name: "text-secondary",
        value: { dark: "#a3a3a3", light: "#57575a" },
        usage:
          "meta lines, descriptions, placeholders, inactive navigation items; at least 6:1 on bg-canvas, bg-sidebar, bg-surface, bg-raised and the soft fills",
      },
      {
        name: "text-disabled",
        value: { dark: "#8a8a8a", light: "#6b6b6b" },
        usage: "label of a disabled button, only on disabled-fill",
      },
      { name: "disabled-fill", value: "{bg-raised}", usage: "background of a disabled button" },
      {
        name: "accent",
        value: "#f5a524",
        usage:
          "primary button fill, count badges, pending-approval card border, checked radio ring; one primary action per view",
      },
      {
        name: "accent-hover",
        value: { dark: "#fbbf4d", light: "#e49712" },
        usage: "primary button hover: lighter in dark, darker in light",
      },
      { name: "on-accent", value: "#0f0f0f", usage: "text and icons on accent and accent-hover (9.4:1)" },
      {
        name: "accent-text",
        value: { dark: "#f5a524", light: "#9a5b00" },
        usage: "links, the needs-you badge label, amber icons on bg-canvas or accent-soft; at least 5:1",
      },
      {
        name: "accent-soft",
        value: { dark: "rgba(245,165,36,0.10)", light: "rgba(245,165,36,0.12)" },
        usage:
          "needs-you navigation row, pending approval card, selected radio card, selected rewind point, revealed chat message",
      },
      {
        name: "accent-highlight",
        value: { dark: "rgba(245,165,36,0.35)", light: "rgba(245,165,36,0.55)" },
        usage: "matched words inside the revealed chat message of the activity search",
      },
      {
        name: "accent-indicator",
        value: { dark: "#f5a524", light: "#c77700" },
        usage:
          "an amber dot with no label beside it (rail avatars, attention dots); at least 3.2:1 on bg-sidebar",
      },
      {
        name: "focus-ring",
        value: "{accent-text}",
        usage:
          "2 px solid outline at a 2 px offset on every focusable element (5.4:1 on white, 9.4:1 on near-black)",
      },
      {
        name: "success",
        value: { dark: "#4ade80", light: "#15803d" },
        usage: "working dot, ready, connected, check marks, tool-call success icon; always next to a word",
      },
      {
        name: "success-soft",
        value: { dark: "rgba(74,222,128,0.10)", light: "rgba(21,128,61,0.08)" },
        usage: "working badge, confirmed-profile card background",
      },
      {
        name: "danger",
        value: { dark: "#f87171", light: "#b91c1c" },
        usage:
          "stopped badge, error banner border and icon, blocked by a limit, limit marks; always next to a word",
      },
      {
        name: "danger-soft",
        value: { dark: "rgba(248,113,113,0.10)", light: "rgba(185,28,28,0.07)" },
        usage: "error banner and blocked card background",
      },
      { name: "window-close", value: "#c42b1c", usage: "hover fill of the frameless window's close control" },
      { name: "on-window-close", value: "#ffffff", usage: "close glyph on window-close (5.7:1)" },
      {
        name: "scrim",
        value: { dark: "rgba(0,0,0,0.6)", light: "rgba(15,15,15,0.35)" },
        usage:
          "behind dialogs, and behind the sidebar opened over the content in windows 900 px wide or narrower",
      },
    ],
  },
  type: {
    fonts: [],
    families: {
      sans: '-apple-system, BlinkMacSystemFont, "Segoe UI", system-ui, sans-serif',
      mono: 'ui-monospace, "Cascadia Code", Consolas, monospace',
    },
    groups: [
      {
        name: "App",
        family: "sans",
        styles: [
          {
            name: "display",
            fontSize: 28,
            lineHeight: 35,
            fontWeight: 650,
            letterSpacing: -0.01,
            phone: { fontSize: 30, lineHeight: 37 },
            sample: "Your teammates are ready",
            usage: "first-run and sign-in headlines, one per screen",
          },
          {
            name: "title",
            fontSize: 22,
            lineHeight: 29,
            fontWeight: 650,
            phone: { fontSize: 24, lineHeight: 31 },
            sample: "Your teammates are ready",
            usage: "page titles of the main pane (level-1 headings)",
          },
          {
            name: "heading",
            fontSize: 18,
            lineHeight: 24,
            fontWeight: 650,
            phone: { fontSize: 20, lineHeight: 26 },
            sample: "Your teammates are ready",
            usage: "dialog titles, empty-state titles",
          },
          {
            name: "subheading",
            fontSize: 15,
            lineHeight: 21,
            fontWeight: 600,
            phone: { fontSize: 17, lineHeight: 24 },
            sample: "Your teammates are ready",
            usage: "chat header title, section headings (level 2)",
          },
          {
            name: "body",
            fontSize: 14,
            lineHeight: 21,
            fontWeight: 400,
            phone: { fontSize: 16, lineHeight: 24 },
            sample: "Your teammates are ready",
            usage: "chat messages and all running text",
          },
          {
            name: "body-strong",
            fontSize: 14,
            lineHeight: 21,
            fontWeight: 600,
            phone: { fontSize: 16, lineHeight: 24 },
            sample: "Your teammates are ready",
            usage: "permission prompt headline, list item titles, emphasis",
          },
          {
            name: "small",
            fontSize: 13,
            lineHeight: 20,
            fontWeight: 400,
            phone: { fontSize: 15, lineHeight: 22 },
            sample: "Your teammates are ready",
            usage: "buttons (at weight 600), navigation items, tool-call cards, descriptions",
          },
          {
            name: "caption",
            fontSize: 12,
            lineHeight: 17,
            fontWeight: 400,
            phone: { fontSize: 13, lineHeight: 18 },
            sample: "Your teammates are ready",
            usage: "meta lines, badges (at 600), timestamps",
          },
          {
            name: "field-touch",
            fontSize: 16,
            lineHeight: 22,
            fontWeight: 400,
            sample: "Your teammates are ready",
            usage:
              "text inside text fields on touch screens only: a mobile browser zooms into a field whose text is under 16 px",
          },
          {
            name: "label",
            fontSize: 12,
            lineHeight: 16,
            fontWeight: 600,
            letterSpacing: 0.04,
            phone: { fontSize: 13, lineHeight: 18 },
            sample: "Your teammates are ready",
            usage:
              "uppercase labels of older design boards only; a section heading uses subheading and a group label small at 600",
          },
          {
            name: "sidebar-heading",
            fontSize: 10.5,
            lineHeight: 17,
            fontWeight: 600,
            letterSpacing: 0.08,
            phone: { fontSize: 12, lineHeight: 18 },
            sample: "Your teammates are ready",
            usage: "sidebar section headers, set in upper case",
          },
          {
            name: "count",
            fontSize: 11,
            lineHeight: 16,
            fontWeight: 700,
            phone: { fontSize: 12, lineHeight: 16 },
            sample: "Your teammates are ready",
            usage: "count badges only",
          },
        ],
      },
      {
        name: "Code",
        family: "mono",
        styles: [
          {
            name: "mono",
            fontSize: 13,
            lineHeight: 20,
            fontWeight: 400,
            phone: { fontSize: 14, lineHeight: 21 },
            sample: "npm run build",
            usage:
              "text for people at the most experienced AI level (builds), file paths shown to experienced users",
          },
        ],
      },
      {
        name: "Marks",
        family: "sans",
        styles: [
          {
            name: "cover",
            fontSize: 120,
            fontWeight: 700,
            sample: "M",
            usage: "the coworker's name on the cover",
          },
          {
            name: "mark",
            fontSize: 24,
            fontWeight: 700,
            sample: "M",
            usage: "the product mark's letter in the 48 px logo tile",
          },
          {
            name: "mark-sm",
            fontSize: 13,
            fontWeight: 700,
            sample: "M",
            usage: "the product mark's letter in the 22 px logo tile",
          },
          {
            name: "avatar",
            fontSize: 11,
            fontWeight: 700,
            sample: "M",
            usage: "a coworker's initial in the 20 px avatar",
          },
          {
            name: "avatar-xs",
            fontSize: 10,
            fontWeight: 700,
            sample: "M",
            usage: "a coworker's initial in the 22 px pair avatar",
          },
        ],
      },
    ],
  },
  spacing: {
    tokens: [
      { name: "space-2", value: "2px", usage: "between stacked navigation rows" },
      { name: "space-4", value: "4px", usage: "inside badges and between a label and its value" },
      {
        name: "space-6",
        value: "6px",
        usage: "from icon to label in buttons and chips, from label to field",
      },
      {
        name: "space-8",
        value: "8px",
        usage:
          "between buttons and list rows, from label to chevron in labelled triggers, and the least bottom offset of the floating phone tab bar",
      },
      { name: "space-10", value: "10px", usage: "from avatar to name and icon to label in rows and cards" },
      { name: "space-12", value: "12px", usage: "between cards and inside tool cards" },
      {
        name: "space-14",
        value: "14px",
        usage:
          "text inset of inputs, of the composer without its attach button, of chat bubbles and banners, and vertical padding of a card row with a title and a second line",
      },
      { name: "space-16", value: "16px", usage: "card and banner padding, gap between messages" },
      { name: "space-20", value: "20px", usage: "gap between sections of a page" },
      {
        name: "space-24",
        value: "24px",
        usage: "dialog padding and thread side padding in narrow windows (900 px)",
      },
      {
        name: "space-28",
        value: "28px",
        usage: "page side padding in narrow windows and page bottom padding",
      },
      { name: "space-32", value: "32px", usage: "thread side padding in wide windows (1280 px)" },
      { name: "space-48", value: "48px", usage: "page side padding in wide windows" },
      {
        name: "space-52",
        value: "52px",
        usage: "page top padding, which clears the 36 px window controls plus space-16",
      },
    ],
  },
  radius: {
    tokens: [
      { name: "radius-xs", value: "4px", usage: "the chat bubble's corner next to its sender" },
      { name: "radius-sm", value: "6px", usage: "tree rows, menu items, small chips" },
      {
        name: "radius-md",
        value: "8px",
        usage: "buttons, inputs, selection lists, tool-call cards, navigation items",
      },
      {
        name: "radius-lg",
        value: "10px",
        usage: "cards, banners, permission prompt, radio cards, list containers",
      },
      { name: "radius-xl", value: "12px", usage: "composer, dialogs, coworker cards" },
      {
        name: "radius-composer-control",
        value: "7px",
        usage:
          "the composer's attach and send buttons: concentric with the composer's 12 px corner across its 1 px border and 4 px padding (12 - 1 - 4)",
      },
      {
        name: "radius-bubble",
        value: "14px",
        usage: "chat bubbles, whose corner next to the sender is radius-xs",
      },
      {
        name: "radius-full",
        value: "9999px",
        usage: "badges, count pills, role chips, avatars, the phone tab bar and its highlight",
      },
    ],
  },
  shadow: {
    tokens: [
      {
        name: "shadow-overlay",
        value: { dark: "0 12px 32px rgba(0,0,0,0.5)", light: "0 12px 32px rgba(0,0,0,0.12)" },
        usage: "dialogs, menus, the rewind sheet, the sidebar opened over the content, the phone tab bar",
      },
    ],
  },
  size: {
    tokens: [
      {
        name: "size-dot",
        value: "6px",
        usage: "a status dot (in a badge, an extension row, the update dot, the streaming indicator)",
      },
      {
        name: "size-count-inset",
        value: "5px",
        usage: "side padding of a count, so that two digits stay round-ended",
      },
      {
        name: "size-count",
        value: "18px",
        usage: "height and least width of a count (the number of things waiting on the person)",
      },
      {
        name: "size-card-indent",
        value: "37px",
        usage:
          "left inset that lines a card's expanded details up with its header title, past the header's icon (tool-call, permission and question cards)",
      },
      { name: "size-bar-width", value: "3px", usage: "width of the sidebar's status and unread bar" },
      { name: "size-bar-length", value: "14px", usage: "height of that bar" },
      {
        name: "size-avatar-sm",
        value: "20px",
        usage: "small avatar: sidebar rows, the settings row, chat rows",
      },
      {
        name: "size-badge",
        value: "22px",
        usage:
          "badge height, the step dialog's number disc, the chip in a coworker message that names what it is using",
      },
      {
        name: "size-avatar-pair",
        value: "22px",
        usage: "the overlapping pair avatars of a coworker excerpt",
      },
      { name: "size-sidebar-row-sm", value: "26px", usage: "a sidebar group band, chat row and helper row" },
      {
        name: "size-avatar-md",
        value: "28px",
        usage: "medium avatar: chat thread, the rail's settings tile, a project's letter tile on the rail",
      },
      {
        name: "size-tile",
        value: "30px",
        usage:
          "a list row's leading tile, a project or teammate row in the sidebar, a segmented-control option",
      },
      {
        name: "size-sidebar-row",
        value: "34px",
        usage: "sidebar navigation rows and the settings row at its foot",
      },
      {
        name: "size-card-header",
        value: "38px",
        usage: "header row of tool-call and helper cards, a resolved permission row",
      },
      { name: "size-rail-tile", value: "40px", usage: "a tile or icon link on the collapsed rail" },
      { name: "size-avatar-card", value: "40px", usage: "card avatar: the teammates roster" },
      {
        name: "size-row-sm",
        value: "44px",
        usage: "a coworker excerpt's collapsed row, an activity session row",
      },
      { name: "size-window-button", value: "46px", usage: "one caption button of the frameless window" },
      {
        name: "size-avatar-header",
        value: "48px",
        usage: "header avatar: a teammate's page header, the new-chat greeting",
      },
      {
        name: "size-row",
        value: "52px",
        usage: "least height of a settings row in a list and of a switch row",
      },
      {
        name: "size-empty-icon",
        value: "56px",
        usage: "the icon disc of an empty state without an illustration",
      },
      {
        name: "size-toast-lift",
        value: "60px",
        usage:
          "how far the toast stack sits above the bottom edge while corner links show at the window's foot (their 44 px row plus space-16)",
      },
      {
        name: "size-card-min",
        value: "190px",
        usage: "the narrowest card of a card grid before the grid drops a column",
      },
      {
        name: "size-picture-thumb",
        value: "40px",
        usage: "the small picture of a file in the composer",
      },
      { name: "size-picture-height", value: "144px", usage: "height of a sent picture in the chat" },
      { name: "size-picture", value: "240px", usage: "width of a sent picture in the chat" },
      { name: "size-aside", value: "260px", usage: "a details list's side column; a menu's width" },
      { name: "size-popover", value: "360px", usage: "the engine chip's pop-over" },
      { name: "size-dialog", value: "440px", usage: "default dialog width" },
      { name: "size-bubble", value: "480px", usage: "the widest a user chat bubble grows" },
      { name: "size-dialog-lg", value: "560px", usage: "dialog with a list or a form" },
      { name: "size-setup", value: "600px", usage: "the column of a first-run step" },
      {
        name: "size-measure-narrow",
        value: "640px",
        usage: "reading measure of a single-column form or a centred empty page",
      },
      {
        name: "size-measure",
        value: "720px",
        usage: "reading measure of a settings-like tab and of a page's text column",
      },
      {
        name: "size-dialog-wide",
        value: "960px",
        usage: "the wide step dialog that shows files beside its form",
      },
      { name: "size-control-sm", value: "32px", usage: "header actions, icon buttons, row actions" },
      {
        name: "size-composer-line",
        value: "22px",
        usage: "line height of the composer's text field and the dictation status",
      },
      {
        name: "size-control",
        value: "36px",
        usage:
          "default buttons and selection lists; window buttons and single-line chat title rows on Windows and Linux",
      },
      {
        name: "size-control-lg",
        value: "44px",
        usage: "primary calls to action on first-run screens, form inputs; the touch-safe size",
      },
      { name: "size-header", value: "56px", usage: "default chat header height" },
      {
        name: "size-header-phone",
        value: "44px",
        usage: "the phone title row and the matching spacer below the top safe inset",
      },
      {
        name: "size-header-phone-icon",
        value: "20px",
        usage: "phone title-row actions, plus icons and disclosure chevrons of the phone projects list",
      },
      { name: "size-header-phone-mark", value: "28px", usage: "the product mark inside the phone title row" },
      {
        name: "size-titlebar",
        value: "36px",
        usage:
          "the macOS full-window title strip above the collapsed rail; keeps its clearance in screen pixels below 100 % zoom",
      },
      {
        name: "size-sidebar",
        value: `${SIDEBAR_WIDTH.usual}px`,
        usage: "default width of the expanded sidebar and of the narrow-window overlay",
      },
      {
        name: "size-sidebar-min",
        value: `${SIDEBAR_WIDTH.min}px`,
        usage: "lower resize bound of the expanded sidebar",
      },
      {
        name: "size-sidebar-max",
        value: `${SIDEBAR_WIDTH.max}px`,
        usage: "upper resize bound of the expanded sidebar",
      },
      {
        name: "size-filter-panel",
        value: "400px",
        usage: "the phone activity filters drawer, capped by the space available",
      },
      {
        name: "size-main-pane-min",
        value: `${MAIN_PANE_MIN_WIDTH}px`,
        usage: "space kept for the main pane beside the expanded sidebar",
      },
      { name: "size-rail", value: "64px", usage: "collapsed sidebar width, the default in narrow windows" },
      {
        name: "size-panel",
        value: `${PANEL_MIN_WIDTH}px`,
        usage: "right-hand panel: its opening and narrowest width",
      },
      {
        name: "size-tab",
        value: "120px",
        usage: "the widest a tab label of the side panel's tab strip grows before it ends in an ellipsis",
      },
      { name: "size-tab-close", value: "20px", usage: "a side panel tab's close button" },
      {
        name: "size-window-controls",
        value: "138px",
        usage:
          "width kept free at the top right for the window controls (3 × size-window-button, size-control tall)",
      },
      {
        name: "size-mark-sm",
        value: "16px",
        usage:
          "the product mark in running text and small chrome (the about line, the Windows notification header)",
      },
      {
        name: "size-mark",
        value: "24px",
        usage: "the product mark beside the wordmark: sidebar, rail, first-run header",
      },
      { name: "size-mark-lg", value: "48px", usage: "the product mark in the About dialog's wordmark row" },
      { name: "size-mark-xl", value: "64px", usage: "the product mark on the launch splash" },
      {
        name: "size-illustration-sm",
        value: "112px",
        usage: "a mascot pose beside text (a first-run step's title row, the new-project drop zone)",
      },
      { name: "size-illustration-peek", value: "96px", usage: "the mascot peeking over the voice box" },
      {
        name: "size-illustration-peek-clip",
        value: "95px",
        usage: "visible height of that peek above the box's one-pixel outline",
      },
      {
        name: "size-voice-end-clearance",
        value: "64px",
        usage: "extra space at the transcript's end while the call controls are open",
      },
      {
        name: "size-illustration",
        value: "160px",
        usage: "a mascot pose above a progress screen and in the About dialog's band",
      },
      { name: "size-illustration-lg", value: "240px", usage: "the welcome pose of the sign-in screen" },
      {
        name: "size-illustration-empty",
        value: "clamp(200px, 18vw, 280px)",
        usage: "width of a mascot pose that is an empty state's focal point; its height follows the pose",
      },
      {
        name: "size-illustration-empty-sm",
        value: "clamp(160px, 16vw, 240px)",
        usage: "width of a mascot pose above an empty state in a dashed card",
      },
      {
        name: "size-avatar-cat",
        value: "28px",
        usage: "a friend character's head on its disc as a coworker avatar (hire form, coworker settings)",
      },
    ],
  },
  control: {
    tokens: [
      { name: "border-width-control", value: "1px", usage: "outline of a checkbox" },
      { name: "checkbox-check-stroke", value: "1.5px", usage: "stroke of the check mark" },
      {
        name: "checkbox-check-offset",
        value: "-1px",
        usage: "vertical offset that centres the rotated check",
      },
      { name: "checkbox-check-angle", value: "-45deg", usage: "rotation that forms the check" },
      {
        name: "opacity-control-disabled",
        value: "0.6",
        usage: "opacity of a disabled checkbox, checked or not",
      },
    ],
  },
  duration: {
    tokens: [
      { name: "duration-fast", value: "120ms", usage: "hover and press colour changes" },
      { name: "duration-exit", value: "150ms", usage: "menus, sheets and dialogs closing" },
      {
        name: "duration-enter",
        value: "200ms",
        usage: "menus, sheets, dialogs and the sidebar opening; the phone tab highlight moving",
      },
      { name: "duration-sheet", value: "300ms", usage: "the phone sidebar and the side panel sliding in" },
      { name: "duration-spin", value: "1000ms", usage: "one turn of a loading spinner" },
      {
        name: "duration-pulse",
        value: "1200ms",
        usage: "the three-dot working indicator, each dot 200 ms after the one before",
      },
    ],
  },
  easing: {
    tokens: [
      {
        name: "ease-out",
        value: "cubic-bezier(0.2, 0, 0, 1)",
        usage: "everything that enters or changes colour",
      },
      { name: "ease-in", value: "cubic-bezier(0.4, 0, 1, 1)", usage: "everything that leaves" },
    ],
  },
  zIndex: {
    tokens: [
      {
        name: "z-bar",
        value: "10",
        usage:
          "what lies over the page at its top, such as the phone title bar; menus, sheets and dialogs cover it",
      },
      { name: "z-menu", value: "20", usage: "menus and pop-overs" },
      { name: "z-sheet", value: "30", usage: "the rewind sheet, the sidebar opened over the content" },
      { name: "z-dialog", value: "40", usage: "dialogs and their scrim" },
      {
        name: "z-window-controls",
        value: "50",
        usage: "the window controls, above everything including dialogs",
      },
    ],
  },
} as const;
