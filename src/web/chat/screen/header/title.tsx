import { PageTitle } from "../../../ui/page-chrome";

export function ChatTitle({ title }: { readonly title: string }) {
  return <PageTitle title={title} hint={title} className="min-w-0 truncate font-semibold text-subheading" />;
}
