/*
 * Hands recoverContext and removeContext to serveCalls, and exports their types for callers.
 */
import { serveCalls } from "../../threads/calls.ts";
import { recoverContext } from "./recoverContext.ts";
import { removeContext } from "./removeContext.ts";

const operations = { recoverContext, removeContext };

export type ContextRecovery = typeof operations;

serveCalls(operations);
