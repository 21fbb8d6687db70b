/*
 * Declares the shell's page domain from an empty definition.
 */
import { pageDomain } from "../routes/pageDomain.ts";

export const shellDomain = pageDomain({});
