// Arguments with which the desktop starts Mivo.

/** At login: Mivo stays out of the way then. */
export const START_AT_LOGIN_FLAG = "--mivo-start-at-login";

/** From the menu of Mivo's desktop entry: has the Mivo that runs quit, since not every desktop shows a tray. */
export const QUIT_FLAG = "--mivo-quit";
