import { promises as fs } from "node:fs";
import type { HandlersOf } from "./handlers.ts";
import { resolveModule } from "./resolve-module.ts";

export const modules: HandlersOf<"modules"> = {
	"modules.resolve": (_, request, from) => resolveModule(request, from),
	"modules.find": async (_, request, from) => {
		const path = resolveModule(request, from);
		return path ? { path, source: await fs.readFile(path, "utf8") } : null;
	},
};
