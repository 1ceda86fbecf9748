import {
  createContext,
  type MouseEvent,
  type ReactNode,
  type Ref,
  useCallback,
  useContext,
  useId,
  useLayoutEffect,
  useMemo,
  useState,
} from "react";
import { useStableValue } from "../hooks/stable-value";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { useI18n } from "../i18n/use-i18n";
import { Icon } from "./icon";
import type { IconName } from "./icons";
import { NavLink } from "./nav-link";

// On a phone one bar at the top of the screen names the page. What names it elsewhere hands its content to that bar.

interface Ancestor {
  readonly href: string;
  /** The message key under which presses are counted. */
  readonly track: MessageKey;
  readonly label: string;
  readonly onClick?: (event: MouseEvent<HTMLAnchorElement>) => void;
}

interface PageChrome {
  readonly ancestors: readonly Ancestor[];
  readonly current?: string;
  /** Stands in place of the text. */
  readonly currentContent?: ReactNode;
}

type Entries<Entry> = ReadonlyMap<string, Entry>;
type Register<Entry> = (id: string, entry: Entry | null) => void;

/** null where the page names itself in place. */
const RegisterChrome = createContext<Register<PageChrome> | null>(null);
const RegisterAction = createContext<Register<ReactNode> | null>(null);
const CurrentChrome = createContext<PageChrome | null>(null);
const CurrentAction = createContext<ReactNode>(null);

/** Entries in the order of their first registration. */
function useEntries<Entry>(): readonly [current: Entry | null, register: Register<Entry>] {
  const [entries, setEntries] = useState<Entries<Entry>>(new Map());
  const register = useCallback<Register<Entry>>((id, entry) => {
    setEntries((known) => {
      const next = new Map(known);
      if (entry === null) next.delete(id);
      else next.set(id, entry);
      return next;
    });
  }, []);
  return [[...entries.values()].at(-1) ?? null, register];
}

interface PageChromeProviderProps {
  /** The page has a compact bar. */
  readonly phone: boolean;
  readonly children: ReactNode;
}

export function PageChromeProvider({ phone, children }: PageChromeProviderProps) {
  const [chrome, registerChrome] = useEntries<PageChrome>();
  const [action, registerAction] = useEntries<ReactNode>();
  return (
    <RegisterChrome value={phone ? registerChrome : null}>
      <RegisterAction value={phone ? registerAction : null}>
        <CurrentChrome value={chrome}>
          <CurrentAction value={action}>{children}</CurrentAction>
        </CurrentChrome>
      </RegisterAction>
    </RegisterChrome>
  );
}

/** Whether a compact bar names the page. */
export const useCompactHeader = (): boolean => useContext(RegisterChrome) !== null;

/** What the compact bar shows of the page's name; null where the page gave none. */
export const useCompactHeaderChrome = (): PageChrome | null => useContext(CurrentChrome);
export const useCompactHeaderAction = (): ReactNode => useContext(CurrentAction);

function useRegistration<Entry>(register: Register<Entry> | null, entry: Entry | null): boolean {
  const id = useId();
  useLayoutEffect(() => register?.(id, entry), [register, id, entry]);
  useLayoutEffect(() => () => register?.(id, null), [register, id]);
  return register !== null;
}

function usePageChrome({ ancestors, current, currentContent }: PageChrome): boolean {
  const names = useStableValue({ ancestors, current });
  const entry = useMemo(() => ({ ...names, currentContent }), [names, currentContent]);
  return useRegistration(useContext(RegisterChrome), entry);
}

/**
 * Puts the page's one action into the compact bar; false where there is none. Keep the element the same while it
 * shows the same.
 */
export const useHeaderAction = (action: ReactNode): boolean =>
  useRegistration(useContext(RegisterAction), action ?? null);

interface BreadcrumbsProps extends PageChrome {
  /** Shows nothing in place, only in a compact bar. */
  readonly phoneOnly?: boolean;
}

export function Breadcrumbs({ phoneOnly = false, ...chrome }: BreadcrumbsProps) {
  const isInBar = usePageChrome(chrome);
  return isInBar || phoneOnly ? null : <BreadcrumbTrail {...chrome} />;
}

interface BreadcrumbTrailProps extends PageChrome {
  /** Keeps to one line, as in the compact bar. */
  readonly oneLine?: boolean;
}

/** The breadcrumbs themselves, wherever they stand. */
export function BreadcrumbTrail({
  ancestors,
  current,
  currentContent,
  oneLine = false,
}: BreadcrumbTrailProps) {
  const { text } = useI18n();
  const hasCurrent = current !== undefined || Boolean(currentContent);
  const separator = (
    <span aria-hidden="true" className="text-secondary">
      /
    </span>
  );
  return (
    <nav aria-label={text("common.breadcrumb")} className="min-w-0">
      <ol className={`flex min-w-0 items-center gap-x-space-8 text-small ${oneLine ? "" : "flex-wrap"}`}>
        {ancestors.map((ancestor, index) => (
          <li key={`${ancestor.href} ${ancestor.label}`} className="flex min-w-0 items-center gap-space-8">
            <NavLink
              href={ancestor.href}
              track={ancestor.track}
              onClick={ancestor.onClick}
              title={ancestor.label}
              className="mivo-touch flex min-h-control min-w-0 items-center text-secondary underline-offset-2 hover:text-primary hover:underline focus-visible:text-primary focus-visible:underline"
            >
              <span className="truncate">{ancestor.label}</span>
            </NavLink>
            {(hasCurrent || index < ancestors.length - 1) && separator}
          </li>
        ))}
        {hasCurrent && (
          <li
            className={`flex min-w-0 items-center gap-space-8 ${oneLine && ancestors.length > 0 ? "max-w-2/3 shrink-0" : ""}`}
          >
            <span
              aria-current="page"
              title={current}
              className={`min-w-0 truncate font-semibold ${oneLine ? "text-body" : ""}`}
            >
              {currentContent ?? current}
            </span>
          </li>
        )}
      </ol>
    </nav>
  );
}

interface PageTitleProps {
  readonly title: string;
  /** Stands in place of the title's text. */
  readonly children?: ReactNode;
  readonly hint?: string;
  readonly className?: string;
  /** The children are a field that changes the title, which no heading may hold. */
  readonly editing?: boolean;
}

export function PageTitle({ title, children, hint, className, editing = false }: PageTitleProps) {
  const isInBar = usePageChrome({ ancestors: NO_ANCESTORS, current: title, currentContent: children });
  if (!isInBar && editing) return children;
  return (
    <h1 title={hint} className={isInBar ? "sr-only" : className}>
      {isInBar ? title : (children ?? title)}
    </h1>
  );
}

const NO_ANCESTORS: readonly Ancestor[] = [];

interface PageHeaderProps {
  readonly title: string;
  readonly description?: ReactNode;
  readonly meta?: string;
  /** Stands at the start in place of an icon. */
  readonly avatar?: ReactNode;
  readonly icon?: IconName;
  /** Beside the title and its lines, or below all of them where there is no room. */
  readonly actions?: ReactNode;
  /** The last of the actions and the menu beside it, which never stands alone on a line. */
  readonly more?: ReactNode;
  /** Makes the heading able to take focus. */
  readonly heading?: Ref<HTMLHeadingElement>;
  /** Below the title's row. */
  readonly children?: ReactNode;
}

export function PageHeader(props: PageHeaderProps) {
  const { title, description, meta, avatar, icon, actions, more, heading } = props;
  const isInBar = useCompactHeader();
  const hasButtons = Boolean(actions || more);
  // What is only read aloud takes no room.
  const isUnseen = isInBar && !avatar && !icon && !meta;
  return (
    <header className={isUnseen && !hasButtons && !props.children ? "sr-only" : "flex flex-col gap-space-16"}>
      <div className="flex flex-wrap items-start gap-x-space-16 gap-y-space-12">
        <div className={isUnseen ? "sr-only" : "mivo-page-title flex min-w-0 items-start gap-space-14"}>
          {avatar ??
            (icon && (
              <span className="flex size-control-lg shrink-0 items-center justify-center rounded-lg bg-accent-soft text-accent-text">
                <Icon name={icon} size={18} />
              </span>
            ))}
          <div className="flex min-h-control-lg min-w-0 flex-1 flex-col justify-center gap-space-4">
            <h1
              ref={heading}
              tabIndex={heading ? -1 : undefined}
              className={
                isInBar ? "sr-only" : "wrap-anywhere text-balance font-strong text-title outline-none"
              }
            >
              {title}
            </h1>
            {description && (
              <p className={isInBar ? "sr-only" : "max-w-measure-narrow text-pretty text-secondary"}>
                {description}
              </p>
            )}
            {meta && (
              <p
                title={meta}
                className="phone:wrap-anywhere truncate text-secondary text-small phone:whitespace-normal"
              >
                {meta}
              </p>
            )}
          </div>
        </div>
        {hasButtons && (
          <div className="flex min-h-control-lg max-w-full shrink-0 flex-wrap items-center gap-space-8">
            {actions}
            {more && <div className="flex max-w-full flex-wrap items-center gap-space-8">{more}</div>}
          </div>
        )}
      </div>
      {props.children}
    </header>
  );
}
