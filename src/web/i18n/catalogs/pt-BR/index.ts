/*
 * Builds the single Brazilian Portuguese catalog by joining one table per area of the app with the
 * texts that moduleTexts returns for "pt-BR". The join runs once, when this module is first
 * loaded, and importers share the resulting object; FIRST_TEXTS is another name for it.
 */
import { joinTables } from "../join";
import { moduleTexts } from "../modules";
import { PT_ACTIVITY } from "./activity";
import { PT_BRAINSTORM } from "./brainstorm";
import { PT_CALL } from "./call";
import { PT_CHANGE } from "./change";
import { PT_CHAT_CONVERSATION } from "./chat-conversation";
import { PT_CHAT_VIEWS } from "./chat-views";
import { PT_COMMON } from "./common";
import { PT_CONNECTORS } from "./connectors";
import { PT_COPY_BOARD } from "./copy-board";
import { PT_COWORKER } from "./coworker";
import { PT_COWORKERS } from "./coworkers";
import { PT_DESKTOP_ONLY } from "./desktop-only";
import { PT_DICTATION } from "./dictation";
import { PT_ENGINES } from "./engines";
import { PT_ERRORS } from "./errors";
import { PT_FIRST_RUN } from "./first-run";
import { PT_FRAME } from "./frame";
import { PT_HEALTH } from "./health";
import { PT_LIMITS } from "./limits";
import { PT_MARKETPLACE } from "./marketplace";
import { PT_NEEDS_YOU } from "./needs-you";
import { PT_NEW_CHAT } from "./new-chat";
import { PT_NEW_PROJECT } from "./new-project";
import { PT_PROFILE } from "./profile";
import { PT_PROJECT } from "./project";
import { PT_REPORT } from "./report";
import { PT_SETTINGS } from "./settings";
import { PT_SETUP } from "./setup";
import { PT_SIDEBAR } from "./sidebar";
import { PT_SIGN_IN } from "./sign-in";
import { PT_SKILLS } from "./skills";
import { PT_STATUS } from "./status";
import { PT_TRAINING } from "./training";
import { PT_VOICE } from "./voice";
import { PT_WEB } from "./web";

/**
 * A new table needs both an import and an argument here, since an import alone leaves its texts
 * out of the catalog. The tables for health and marketplace are Partial, so a key known in English
 * can be absent from the result. The spread passes each module table as its own argument, after
 * the fixed ones.
 */
export const PT_BR_CATALOG = joinTables(
  PT_ACTIVITY,
  PT_BRAINSTORM,
  PT_CALL,
  PT_CHANGE,
  PT_CHAT_CONVERSATION,
  PT_CHAT_VIEWS,
  PT_COMMON,
  PT_CONNECTORS,
  PT_COPY_BOARD,
  PT_COWORKER,
  PT_COWORKERS,
  PT_DESKTOP_ONLY,
  PT_DICTATION,
  PT_ENGINES,
  PT_ERRORS,
  PT_FIRST_RUN,
  PT_HEALTH,
  PT_LIMITS,
  PT_MARKETPLACE,
  PT_NEEDS_YOU,
  PT_NEW_CHAT,
  PT_NEW_PROJECT,
  PT_PROFILE,
  PT_PROJECT,
  PT_REPORT,
  PT_SETTINGS,
  PT_SETUP,
  PT_FRAME,
  PT_SIDEBAR,
  PT_SIGN_IN,
  PT_SKILLS,
  PT_STATUS,
  PT_TRAINING,
  PT_VOICE,
  PT_WEB,
  ...moduleTexts("pt-BR"),
);
