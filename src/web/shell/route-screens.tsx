import { type ReactNode, Suspense, useEffect, useState } from "react";
import { LocalCopyBanner } from "../chat/screen/local-copy-banner";
import { FirstCoworkerScreen } from "../coworkers/first-coworker";
import { useI18n } from "../i18n/use-i18n";
import type { CurrentRoute } from "../router/router";
import { useCoworkers, useFirstRun, useSettings } from "../stores/records";
import { Button } from "../ui/button";
import { lazyComponent } from "../ui/lazy-component";
import { MascotIllustration } from "../ui/mascot/pictures";
import { useReadOnly } from "../ui/read-only";
import { RenderFailureBoundary } from "../ui/render-failure-boundary";
import { CenteredBelowTitleBar, TitleBarDragArea } from "../window/chrome";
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
        {!isChat && <TitleBarDragArea platform={platform} className="z-(--z-menu)" />}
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

function CurrentScreen(props: RouteScreensProps) {
  const { route, platform, narrow, phone } = props;
  const [first] = useCoworkers();
  const isNew = useFirstRun().step !== "done" && !first;
  // Without teammates nothing waits there: the first steps do.
  const beginsHere = (route.name === "needs-you" && !first) || (route.name === "coworkers" && isNew);
  const Screen = beginsHere ? undefined : screenOf(route);
  const index = phoneIndexOf(route, phone);
  const screen = Screen && <Screen route={route} platform={platform} narrow={narrow} />;
  if (index && (first || index === "more"))
    return (
      <>
        <PhoneIndexPage index={index} route={route} />
        {screen}
      </>
    );
  if (screen) return screen;
  if (!first) return <FirstSteps />;
  // Wherever else a person lands, they can say what they need.
  const coworkerId = "coworkerId" in route ? route.coworkerId : first.id;
  return <NewChatScreen coworkerId={coworkerId} platform={platform} narrow={narrow} />;
}

const ChooseEngines = lazyComponent(
  async () => (await import("../engines/list/choose-engines")).ChooseEngines,
);

/** A new person says which AI apps their coworkers use, and then whom they want to work with. */
function FirstSteps() {
  const { engines } = useSettings();
  if (engines !== null) return <FirstCoworkerScreen />;
  return (
    <CenteredBelowTitleBar>
      <ChooseEngines />
    </CenteredBelowTitleBar>
  );
}
