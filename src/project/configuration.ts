export * from "../tools/project-configuration.ts";
