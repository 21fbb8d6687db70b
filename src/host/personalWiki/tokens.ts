/*
 * Declares the token that asks for a lazily made wiki service, with its error code.
 */
import type { PersonalWikiService } from "../../main/personalWiki/service.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import { serviceToken } from "../lifecycle/host.ts";

export const personalWikiService = serviceToken<Lazy<PersonalWikiService>>("IPC_CAPABILITY_UNAVAILABLE");
