/*
 * Serves collectAgentSources in a worker thread, under the name collect.
 */
import { serveCalls } from "../../threads/calls.ts";
import { collectAgentSources } from "./collect.ts";

const operations = { collect: collectAgentSources };

export type AgentSourceOperations = typeof operations;

serveCalls(operations);
