export * from "@corvane/client-sdk/workbench/historyPages.ts";
