export * from "@corvane/client-sdk/workbench/outputs.ts";
