/**
 * In development all of the makers' services answer at one address of this computer. `npm start` starts them
 * there; a test that has its own names them.
 */
const LOCAL_SERVICES = process.env.MIVO_DEV_SERVICES ?? "http://127.0.0.1:4817";

/** What each build of Mivo settles for itself: its names, and every address and key of the makers' services. */
export interface BuildSettings {
  /** Reversed domain that the platform's application ids begin with. */
  readonly appIdPrefix: string;
  /** Linux: base name of the application's icon and the class of its windows. Lower-case letters and hyphens. */
  readonly desktopEntryName: string;
  /** Whether the Windows Store installs and updates this build. */
  readonly windowsStore: boolean;
  /** Whether reports come from people who try what is not finished. */
  readonly beta: boolean;
  /** The commit that the build was made from: 40 hexadecimal digits. */
  readonly appCommit: string;
  /** OpenID Connect provider; its issuer is this origin with the path /oidc. */
  readonly signInOrigin: string;
  /** Public client id of the desktop: 21 lower-case letters and digits. */
  readonly oidcClientId: string;
  /** Account and marketplace API of a packaged build. */
  readonly apiOrigin: string;
  /** Relay of a packaged build. */
  readonly relayOrigin: string;
  /** Host of the update feeds. */
  readonly updateOrigin: string;
  /** Crash reports leave through this tunnel. */
  readonly crashProxy: string;
  /** Names the project that crash reports belong to. */
  readonly sentryDsn: string;
  /** Product analytics leave through this address. */
  readonly analyticsOrigin: string;
  readonly analyticsKey: string;
  /** The site whose /version.json tells the newest settings site. */
  readonly settingsSite: string;
  /** Where a person reaches the makers. */
  readonly contactAddress: string;
}

/** A build for other people defines what differs from these development values. */
declare const MIVO_BUILD: Partial<BuildSettings> | undefined;

export const buildSettings: BuildSettings = {
  appIdPrefix: "local.mivo",
  desktopEntryName: "mivo",
  windowsStore: false,
  beta: true,
  appCommit: "0".repeat(40),
  signInOrigin: LOCAL_SERVICES,
  oidcClientId: "mivodesktopdevelopmen",
  apiOrigin: LOCAL_SERVICES,
  relayOrigin: LOCAL_SERVICES,
  updateOrigin: LOCAL_SERVICES,
  crashProxy: LOCAL_SERVICES,
  sentryDsn: "https://development@127.0.0.1/1",
  analyticsOrigin: LOCAL_SERVICES,
  analyticsKey: "phc_development",
  settingsSite: LOCAL_SERVICES,
  contactAddress: "mailto:mivo@localhost",
  ...(typeof MIVO_BUILD === "undefined" ? undefined : MIVO_BUILD),
};
