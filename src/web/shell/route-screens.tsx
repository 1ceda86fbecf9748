import { type ReactNode, Suspense, useEffect, useState } from "react";
import { LocalCopyBanner } from "../chat/screen/local-copy-banner";
import { useI18n } from "../i18n/use-i18n";
import type { CurrentRoute } from "../router/router";
import { useTablesLoaded } from "../stores/loaded";
import { useCoworkers } from "../stores/records";
import { Button } from "../ui/button";
import { MascotIllustration } from "../ui/mascot/pictures";
import { useReadOnly } from "../ui/read-only";
import { RenderFailureBoundary } from "../ui/render-failure-boundary";
import { CenteredBelowTitleBar, TitleBarDragArea } from "../window/chrome";
import { GoneChat, useIsChatGone } from "./gone-chat";
import { phoneIndexOf } from "./phone";
import { NewChatScreen, preloadOtherScreens, reloadScreens, type ScreenProps, screenOf } from "./screens";
import { PhoneIndexPage } from "./sidebar/phone-index";
import { ScreenMessage } from "./start-screens";

interface RouteScreensProps extends ScreenProps {
  readonly phone: boolean;
}

/** The screen that the address names. */
export function RouteScreens(props: RouteScreensProps) {
  const { route, platform } = props;
  const isChat = route.name === "chat";
  const isLocalCopy = useReadOnly();
  return (
    <>
      {isLocalCopy && !isChat && <LocalCopyBanner />}
      <div className="relative min-h-0 flex-1">
        {/* Below whatever a screen has up there itself. */}
        <TitleBarDragArea platform={platform} />
        <ScreenPlace route={route}>
          <CurrentScreen {...props} />
        </ScreenPlace>
      </div>
    </>
  );
}

interface ScreenPlaceProps {
  readonly route: CurrentRoute;
  readonly children: ReactNode;
}

/** A screen that fails takes nothing else down with it. */
function ScreenPlace({ route, children }: ScreenPlaceProps) {
  const [failedAt, setFailedAt] = useState<CurrentRoute | null>(null);
  useEffect(() => void preloadOtherScreens(), []);
  if (failedAt === route) return <ScreenFailure onRetry={() => setFailedAt(null)} />;
  return (
    <RenderFailureBoundary onFailure={() => setFailedAt(route)}>
      <Suspense>{children}</Suspense>
    </RenderFailureBoundary>
  );
}

function ScreenFailure({ onRetry }: { readonly onRetry: () => void }) {
  const { text } = useI18n();
  return (
    <CenteredBelowTitleBar>
      <ScreenMessage
        picture={<MascotIllustration pose="errorMark" size="md" />}
        title={text("errors.screen.title")}
      >
        <Button
          variant="primary"
          track="common.tryAgain"
          availableReadOnly
          onClick={() => void reloadScreens().then(onRetry)}
        >
          {text("common.tryAgain")}
        </Button>
      </ScreenMessage>
    </CenteredBelowTitleBar>
  );
}

const ROSTER = { name: "coworkers" } as const;

/** Where there is nothing to do without teammates. */
const needsTeammate = (route: CurrentRoute): boolean =>
  route.name === "needs-you" || route.name === "new" || !screenOf(route);

function CurrentScreen(props: RouteScreensProps) {
  const { route: asked, platform, narrow, phone } = props;
  const coworkers = useCoworkers();
  const [first] = coworkers;
  const isLoaded = useTablesLoaded(["coworkers"]);
  const [emptyAt, setEmptyAt] = useState<CurrentRoute | null>(null);
  if (isLoaded && !first && emptyAt !== asked) setEmptyAt(asked);
  // The page may hear of a teammate only after it was led to them.
  const isNamedThere = "coworkerId" in asked && coworkers.some(({ id }) => id === asked.coworkerId);
  // Whoever has nobody adds somebody, and stays there until the two are in a chat.
  const route = emptyAt === asked && !isNamedThere && needsTeammate(asked) ? ROSTER : asked;
  const isChatGone = useIsChatGone(asked);
  if (isChatGone) return <GoneChat />;
  const Screen = screenOf(route);
  const index = phoneIndexOf(route, phone);
  const screen = Screen && <Screen route={route} platform={platform} narrow={narrow} />;
  if (index && (first || index === "more"))
    return (
      <>
        <PhoneIndexPage index={index} route={route} />
        {screen}
      </>
    );
  if (screen || !first) return screen;
  // Wherever else a person lands, they can say what they need.
  const coworkerId = "coworkerId" in route ? route.coworkerId : first.id;
  return <NewChatScreen coworkerId={coworkerId} platform={platform} narrow={narrow} />;
}
