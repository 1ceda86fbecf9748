import { useRef, useSyncExternalStore } from "react";
import { hasWindowControls } from "../device/window-state";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { useI18n } from "../i18n/use-i18n";
import type { Route } from "../router/parse-route";
import { Icon } from "../ui/icon";
import type { IconName } from "../ui/icons";
import { MascotMark } from "../ui/mascot/pictures";
import { NavLink } from "../ui/nav-link";
import { BreadcrumbTrail, useCompactHeaderAction, useCompactHeaderChrome } from "../ui/page-chrome";

const phoneQuery = () => matchMedia("(max-width: 640px)");

function onPhoneChange(listener: () => void): () => void {
  const query = phoneQuery();
  query.addEventListener("change", listener);
  return () => query.removeEventListener("change", listener);
}

/** Whether the page is laid out for a phone. A small window of the desktop is still a window. */
export const usePhoneLayout = (): boolean =>
  useSyncExternalStore(onPhoneChange, () => !hasWindowControls() && phoneQuery().matches);

type TabHref = "#/direct" | "#/more";

interface Tab {
  readonly href: TabHref;
  readonly label: MessageKey;
  readonly icon: IconName;
}

const TABS: readonly Tab[] = [
  { href: "#/direct", label: "sidebar.personal", icon: "message" },
  { href: "#/more", label: "sidebar.phone.more", icon: "ellipsis" },
];

const DIRECT_SCREENS: ReadonlySet<Route["name"]> = new Set([
  "needs-you",
  "direct",
  "chat",
  "personal-new",
  "new",
  "change",
]);
const CONVERSATIONS: ReadonlySet<Route["name"]> = new Set(["chat", "new", "personal-new", "change"]);

interface TabState {
  readonly current: TabHref;
  /** The screen is a conversation, which has the height of the phone to itself. */
  readonly conversation: boolean;
  readonly back: TabHref | null;
}

/** `lastTab` is where the person was before the conversation. */
export function phoneTabState({ name }: Route, lastTab: TabHref | null): TabState {
  const current = DIRECT_SCREENS.has(name) ? "#/direct" : "#/more";
  const conversation = CONVERSATIONS.has(name);
  const isIndex = name === "direct" || name === "more" || name === "needs-you";
  const back = conversation ? (lastTab ?? current) : current;
  return { current, conversation, back: isIndex ? null : back };
}

export function usePhoneTabState(route: Route, phone: boolean): TabState {
  const lastTab = useRef<TabHref | null>(null);
  const state = phoneTabState(route, lastTab.current);
  if (phone && !state.conversation) lastTab.current = state.current;
  return state;
}

/** The list that the sidebar has on other screens. */
export const phoneIndexOf = ({ name }: Route): "direct" | "more" | null => {
  if (name === "direct" || name === "needs-you") return "direct";
  return name === "more" ? "more" : null;
};

export function PhoneTitleBar({ back }: { readonly back: TabHref | null }) {
  const { text } = useI18n();
  const chrome = useCompactHeaderChrome();
  const action = useCompactHeaderAction();
  return (
    <header className="flex shrink-0 border-subtle border-b bg-sidebar pt-[env(safe-area-inset-top)]">
      <div className="flex h-header-phone min-w-0 flex-1 items-center gap-space-10 px-space-12">
        {back && (
          <NavLink
            href={back}
            track="chat.question.back"
            label={text("chat.question.back")}
            className="flex size-control-lg shrink-0 items-center justify-center"
          >
            <Icon name="arrow-left" size={20} />
          </NavLink>
        )}
        <MascotMark size="md" />
        <div className="min-w-0 flex-1">
          {chrome ? (
            <BreadcrumbTrail {...chrome} oneLine />
          ) : (
            <p className="truncate font-semibold">{text("common.productName")}</p>
          )}
        </div>
        {action}
      </div>
    </header>
  );
}

export function PhoneTabBar({ current }: { readonly current: TabHref }) {
  const { text } = useI18n();
  return (
    <nav
      aria-label={text("sidebar.phone.label")}
      data-toast-floor
      className="flex shrink-0 border-subtle border-t bg-sidebar pb-[env(safe-area-inset-bottom)]"
    >
      {TABS.map(({ href, label, icon }) => (
        <NavLink
          key={href}
          href={href}
          track={label}
          current={href === current}
          className={`flex min-h-row flex-1 flex-col items-center justify-center gap-space-4 text-caption ${href === current ? "font-semibold text-primary" : "text-secondary"}`}
        >
          <Icon name={icon} size={18} />
          {text(label)}
        </NavLink>
      ))}
    </nav>
  );
}
