import { useI18n } from "../i18n/use-i18n";
import { Avatar } from "../ui/avatar";
import { Button, IconButton } from "../ui/button";
import {
  Breadcrumbs,
  BreadcrumbTrail,
  PageChromeProvider,
  PageHeader,
  PageTitle,
  useCompactHeaderAction,
  useCompactHeaderChrome,
  useHeaderAction,
} from "../ui/page-chrome";
import { CaptionButtons, FramedPage } from "../window/chrome";
import { Section } from "./specimens";

export function ChromeSpecimens() {
  const { text } = useI18n();
  return (
    <Section title="Chrome">
      <PageTitle title={text("activity.title")} className="font-strong text-title" />
      <PageHeader
        title="Pimbo"
        description={text("newProject.body")}
        meta="~/Documents/Mivo Desktop"
        avatar={<Avatar initial="P" size="header" />}
        actions={
          <Button variant="primary" track="sidebar.newChat">
            {text("sidebar.newChat")}
          </Button>
        }
        more={<IconButton icon="ellipsis" label={text("common.advanced")} track="common.advanced" />}
      />
      <PageHeader title={text("settings.preferences.title")} icon="sparkles" />
      <Trail />
      <PageChromeProvider phone>
        <div className="overflow-hidden rounded-lg border border-subtle">
          <CompactBar />
          <div className="flex flex-col gap-space-8 p-space-16">
            <Trail />
            <p className="text-secondary text-small">{text("activity.body")}</p>
          </div>
        </div>
      </PageChromeProvider>
      <div className="relative flex h-illustration-lg overflow-hidden rounded-lg border border-subtle">
        <FramedPage>
          <p className="text-secondary">{text("common.productName")}</p>
        </FramedPage>
        {/* A transform makes the box the window of what is fixed. */}
        <div className="absolute top-0 right-0 h-control w-window-controls translate-0">
          <CaptionButtons
            platform="windows"
            maximized={false}
            labels={{
              minimize: text("windowControls.minimise"),
              maximize: text("windowControls.maximise"),
              restore: text("windowControls.restore"),
              close: text("windowControls.close"),
            }}
            onMinimize={() => {}}
            onMaximize={() => {}}
            onClose={() => {}}
          />
        </div>
      </div>
    </Section>
  );
}

function Trail() {
  const { text } = useI18n();
  useHeaderAction(null);
  return (
    <Breadcrumbs
      ancestors={[
        { href: "#chrome", track: "sidebar.allProjects", label: text("sidebar.allProjects") },
        { href: "#chrome", track: "sidebar.allProjects", label: "Mivo Desktop" },
      ]}
      current={text("settings.preferences.title")}
    />
  );
}

function CompactBar() {
  const chrome = useCompactHeaderChrome();
  return (
    <div className="flex h-header-phone items-center justify-between gap-space-8 border-subtle border-b bg-sidebar px-space-16">
      {chrome && <BreadcrumbTrail {...chrome} oneLine />}
      {useCompactHeaderAction()}
    </div>
  );
}
