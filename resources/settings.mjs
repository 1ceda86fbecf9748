// What a build of Mivo for other people defines. These values are for a build that anybody can try: it works with the
// online services that `npm start` has on this computer. Whoever gives Mivo away copies this file, puts in what is theirs,
// and packs with it: npm run package -- VERSION SETTINGS. Each value is checked then.
const services = "http://127.0.0.1:4817";

export default {
  // Names. Packages for one computer need different ones, and keep theirs over all versions.
  maintainer: "Mivo <mivo@localhost.localdomain>",
  appIdPrefix: "local.mivo",
  desktopEntryName: "mivo",

  // The makers' own services: https addresses without a path.
  signInOrigin: services,
  apiOrigin: services,
  relayOrigin: services,
  settingsSite: services,
  // Gives out the folder that packing makes, as it is.
  updateOrigin: services,
  // Has the models for speech, under the paths that `platform/services/src/speech-models.ts` gives them.
  speechOrigin: services,
  // Public id of the desktop at the sign-in.
  oidcClientId: "mivodesktopdevelopmen",

  // Reports and usage, where people allow them. The keys are public ones.
  crashProxy: services,
  sentryDsn: "https://development@127.0.0.1/1",
  analyticsOrigin: services,
  analyticsKey: "phc_development",

  // Where people reach the makers and read about Mivo.
  contactAddress: "mailto:mivo@localhost.localdomain",
  contactEmail: "privacy@mivo.example",
  homepage: "https://mivo.example",
  webAddress: "web.mivo.example",
  docsSite: "https://127.0.0.1",

  // Hosts that Mivo lets people and coworkers go to.
  relayMcp: "https://127.0.0.1/mcp",
  turnHost: "127.0.0.1",
  cursorSignInHost: "127.0.0.1",
  antigravitySignInHost: "127.0.0.1",
  zapierMcpHost: "127.0.0.1",

  // `engines.scriptDigests` and `engines.antigravity` say which installers of AI apps Mivo may run: SHA-256 of each install
  // script that was looked through, by the app's id. Without them people install AI apps themselves.
  //
  // `updateKey` is the makers' public key: an installed Mivo takes updates only from the owner of its private half. Whoever
  // loses that half cannot update anybody any more. Keep it out of this file; MIVO_SIGNING_KEY names the file that has it:
  //
  //   openssl genpkey -algorithm ed25519 -out private.pem
  //   openssl pkey -in private.pem -pubout               the line in the middle is `updateKey`
  //   MIVO_SIGNING_KEY=private.pem npm run package -- 1.0.0 COPY
  //
  // Without it packing makes a pair for trying out, which any program of whoever packs can sign with.
};
