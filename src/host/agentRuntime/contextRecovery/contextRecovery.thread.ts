import { answerCalls } from "../../threads/calls.ts";
import { recoverContext } from "./recoverContext.ts";

const operations = { recoverContext };

export type ContextRecovery = typeof operations;

answerCalls(operations);
