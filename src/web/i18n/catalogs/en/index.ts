import { joinTables } from "../join";
import { moduleTexts } from "../modules";
import { EN_ACTIVITY } from "./activity";
import { EN_BRAINSTORM } from "./brainstorm";
import { EN_CALL } from "./call";
import { EN_CHANGE } from "./change";
import { EN_CHAT_CONVERSATION } from "./chat-conversation";
import { EN_CHAT_VIEWS } from "./chat-views";
import { EN_COMMON } from "./common";
import { EN_CONNECTORS } from "./connectors";
import { EN_COPY_BOARD } from "./copy-board";
import { EN_COWORKER } from "./coworker";
import { EN_COWORKERS } from "./coworkers";
import { EN_DESKTOP_ONLY } from "./desktop-only";
import { EN_DICTATION } from "./dictation";
import { EN_ENGINES } from "./engines";
import { EN_ERRORS } from "./errors";
import { EN_FIRST_RUN } from "./first-run";
import { EN_FRAME } from "./frame";
import { EN_HEALTH } from "./health";
import { EN_LIMITS } from "./limits";
import { EN_MARKETPLACE } from "./marketplace";
import { EN_NEEDS_YOU } from "./needs-you";
import { EN_NEW_CHAT } from "./new-chat";
import { EN_NEW_PROJECT } from "./new-project";
import { EN_PROFILE } from "./profile";
import { EN_PROJECT } from "./project";
import { EN_REPORT } from "./report";
import { EN_SETTINGS } from "./settings";
import { EN_SETUP } from "./setup";
import { EN_SIDEBAR } from "./sidebar";
import { EN_SIGN_IN } from "./sign-in";
import { EN_SKILLS } from "./skills";
import { EN_STATUS } from "./status";
import { EN_TRAINING } from "./training";
import { EN_VOICE } from "./voice";
import { EN_WEB } from "./web";

/**
 * Only what a plural counts is passed as a number. Everything else arrives as finished text: numbers, sizes and
 * times written for the person's region, lists joined in their language.
 */
export const EN_CATALOG = joinTables(
  EN_ACTIVITY,
  EN_BRAINSTORM,
  EN_CALL,
  EN_CHANGE,
  EN_CHAT_CONVERSATION,
  EN_CHAT_VIEWS,
  EN_COMMON,
  EN_CONNECTORS,
  EN_COPY_BOARD,
  EN_COWORKER,
  EN_COWORKERS,
  EN_DESKTOP_ONLY,
  EN_DICTATION,
  EN_ENGINES,
  EN_ERRORS,
  EN_FIRST_RUN,
  EN_HEALTH,
  EN_LIMITS,
  EN_MARKETPLACE,
  EN_NEEDS_YOU,
  EN_NEW_CHAT,
  EN_NEW_PROJECT,
  EN_PROFILE,
  EN_PROJECT,
  EN_REPORT,
  EN_SETTINGS,
  EN_SETUP,
  EN_FRAME,
  EN_SIDEBAR,
  EN_SIGN_IN,
  EN_SKILLS,
  EN_STATUS,
  EN_TRAINING,
  EN_VOICE,
  EN_WEB,
  ...moduleTexts("en"),
);

/** Every text there is. The other languages are typed by these keys, and so is whoever asks for a text. */
export type MessageKey = keyof typeof EN_CATALOG;
