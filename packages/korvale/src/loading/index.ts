import "./korvaleLoader.ts";

export * from "./sceneLoader.ts";
export {
	BuildInContainer,
	type ContainerLoader,
	CreateContainerPlugin,
	type SceneLoaderPlugin,
	type SceneLoadResultLists,
} from "./sceneLoaderPlugin.ts";
export * from "./sceneSerializer.ts";
