/*
 * Merges ten message sets into one flat object and derives the type of its keys from it.
 */
import { commonMessages } from "./common.ts";
import { digitalCompanionMessages } from "./digitalCompanion.ts";
import { invitationMessages } from "./invitations.ts";
import { loginMessages } from "./login.ts";
import { nativeMessages } from "./native.ts";
import { onboardingMessages } from "./onboarding.ts";
import { shellDialogMessages } from "./shellDialogs.ts";
import { shellMessages } from "./shell.ts";
import { startMessages } from "./start.ts";
import { workspaceMessages } from "./workspace.ts";

/**
 * When two sets hold the same key, the one spread later silently wins, so keys have to be unique
 * across sets.
 */
export const messages = {
  ...commonMessages,
  ...digitalCompanionMessages,
  ...invitationMessages,
  ...loginMessages,
  ...nativeMessages,
  ...onboardingMessages,
  ...shellDialogMessages,
  ...shellMessages,
  ...startMessages,
  ...workspaceMessages,
};

/**
 * Derived from the object, so a set added above needs no edit here.
 */
export type MessageKey = keyof typeof messages;
