/*
 * Shows the signed-in account with its picture, address and sign-in provider, and offers signing
 * out from a menu. Account and profile come from separate hooks, and the card needs only the
 * account: what the profile would add is left out while it is missing. Signing out goes through
 * the shared account operation, and the sign-in error notice stands at the foot of the card.
 */
import { SIGN_IN_PROVIDER_NAMES } from "@mivo/shared/account/contract";
import { useState } from "react";
import { runAccountOperation } from "../account/operations";
import { SignInErrorNotice } from "../account/sign-in";
import { useI18n } from "../i18n/use-i18n";
import { useAccount, useProfile } from "../stores/account";
import { Avatar } from "../ui/avatar";
import { DropdownMenu } from "../ui/menu";
import { initialOf } from "../ui/page-classes";
import { SignInProviderMark } from "./provider-mark";

/** Who is signed in, and the way out. */
export function AccountCard() {
  const { text } = useI18n();
  const { account, offline } = useAccount();
  const profile = useProfile();
  const [isLeaving, setIsLeaving] = useState(false);
  // Has to stay below the hooks above, as React needs the same hooks in the same order on each
  // render, signed in or not.
  if (!account) return null;
  // Undefined without a profile; the provider line then disappears and the avatar gets a null
  // picture, leaving it the initial of the email address.
  const provider = profile?.provider;

  async function signOut() {
    // Marks the menu busy until the operation answers. Only a falsy answer lifts that again, so
    // the person can retry.
    setIsLeaving(true);
    // Once that worked, this page is gone.
    if (!(await runAccountOperation({ op: "signOut" }))) setIsLeaving(false);
  }
  return (
    <section
      aria-label={text("settings.account.title")}
      className="flex flex-col gap-space-12 rounded-lg border border-subtle bg-surface p-space-14"
    >
      <div className="flex flex-wrap items-center gap-space-14">
        <Avatar initial={initialOf(account.email)} size="card" picture={profile?.picture ?? null} />
        <div className="flex min-w-0 flex-1 basis-card-min flex-col gap-space-2">
          <p className="wrap-anywhere font-semibold">{account.email}</p>
          {provider && (
            <p className="flex items-center gap-space-6 text-secondary text-small">
              <SignInProviderMark provider={provider} />
              {text("settings.account.provider", { provider: SIGN_IN_PROVIDER_NAMES[provider] })}
            </p>
          )}
        </div>
        <div className="ml-auto flex">
          <DropdownMenu
            label={text("settings.account.manage")}
            track="settings.account.manage"
            textTrigger
            busy={isLeaving}
            items={[
              {
                label: text("common.signOut"),
                track: "common.signOut",
                availableReadOnly: true,
                // The menu gets no promise to wait for; progress shows through isLeaving instead.
                onSelect: () => void signOut(),
              },
            ]}
          />
        </div>
      </div>
      {offline && (
        <p role="status" className="text-secondary text-small">
          {text("account.offline")}
        </p>
      )}
      <SignInErrorNotice />
    </section>
  );
}
