export * from "@corvane/client-sdk/workbench/history.ts";
