import { dirname } from "node:path";
import { fileURLToPath } from "node:url";

/** @type {import("next").NextConfig} */
export default {
	// `npm run build` writes plain files into the folder "out".
	output: "export",
	// The folder of the web server in which the game lies: "/games/first", for example.
	basePath: "",
	trailingSlash: true,
	agentRules: false,
	experimental: { agentUpgrade: false },
	// React would start the game twice.
	reactStrictMode: false,
	// Lock files in folders above this one are none of the game's business.
	turbopack: { root: dirname(fileURLToPath(import.meta.url)) },
};
