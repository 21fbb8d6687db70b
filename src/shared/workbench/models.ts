export * from "@corvane/client-sdk/workbench/models.ts";
