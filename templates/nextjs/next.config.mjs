import { createRequire } from "node:module";
import { networkInterfaces } from "node:os";
import { dirname } from "node:path";
import { fileURLToPath } from "node:url";

/** The folder of the web server in which the built game lies: "/games/first", for example. */
const folder = "";
const basePath = process.env.NODE_ENV === "production" ? folder : "";

const project = dirname(fileURLToPath(import.meta.url));
/** In a monorepo they lie above the project. */
const hasOwnPackages = createRequire(import.meta.url).resolve("next/package.json").startsWith(project);

/** @type {import("next").NextConfig} */
export default {
	// `npm run build` writes plain files into the folder "out".
	output: "export",
	basePath,
	// Where pages find the game's scenes.
	env: { SITE: `${basePath}/` },
	trailingSlash: true,
	agentRules: false,
	experimental: { agentUpgrade: false },
	// React would start the game twice.
	reactStrictMode: false,
	// Lock files in folders above this one are none of the game's business.
	turbopack: hasOwnPackages ? { root: project } : {},
	// Phones in the same network open the game at one of these while it is being developed.
	allowedDevOrigins: Object.values(networkInterfaces()).flatMap((addresses) => addresses.map(({ address }) => address)),
};
