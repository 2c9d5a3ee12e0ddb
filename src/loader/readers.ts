import { SceneLoader } from "korvale";
import "korvale-loaders";
import { requestConversion } from "../tools/model-converter/request.ts";
import { createAssimpJSLoader } from "./assimp/loader.ts";

/** The engine's own readers stand first: the converter also takes over a format that one of them knows. */
SceneLoader.RegisterPlugin(createAssimpJSLoader(requestConversion));
