export * from "./korvaleLoader.ts";
export * from "./nodeLinks.ts";
export * from "./sceneLoader.ts";
export * from "./sceneLoaderPlugin.ts";
export * from "./sceneSerializer.ts";
