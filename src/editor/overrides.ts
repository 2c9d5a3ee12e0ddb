import * as navigation from "@recast-navigation/core";
import * as navigationGenerators from "@recast-navigation/generators";
import { modules } from "desktop-shell/page";
import React from "react";
import * as compilerRuntime from "react/compiler-runtime";
import * as jsxDevRuntime from "react/jsx-dev-runtime";
import * as jsxRuntime from "react/jsx-runtime";
import ReactDOM from "react-dom";
import ReactDOMClient from "react-dom/client";
import * as resizablePanels from "react-resizable-panels";
import * as surface from "../export.ts";
import * as commandLinePackage from "../project/pack/package/index.ts";
import { getApplicationFolder } from "../tools/application-folder.ts";

// Plug-ins, played scripts and agents' scripts run in this page. What they ask for by these names is what the editor
// itself runs on, never a copy from the project's folder. Loaded for its effect, before the editor starts.

/** The engine, its siblings and the runtime of games, whichever there are: nobody has to think of a new one here. */
const sources = import.meta.glob<object>("../../packages/korvale*/src/index.ts", { eager: true });

/** Any path inside these packages stands for the whole package. */
const packages = new Map<string, object>([
	["korvale-editor", surface],
	...Object.entries(sources).map(([path, exports]) => [path.split("/").at(-3)!, exports] as const),
	["korvale-editor-cli", commandLinePackage],
]);

modules.addProvider((request) => packages.get(request.split("/")[0]!));

const exact: Record<string, unknown> = {
	"@recast-navigation/core": navigation,
	"@recast-navigation/generators": navigationGenerators,
	react: React,
	"react/compiler-runtime": compilerRuntime,
	"react/jsx-runtime": jsxRuntime,
	"react/jsx-dev-runtime": jsxDevRuntime,
	"react-dom": ReactDOM,
	"react-dom/client": ReactDOMClient,
	"react-resizable-panels": resizablePanels,
};

for (const [name, exports] of Object.entries(exact)) {
	modules.provide(name, exports);
}

/** Other paths inside the UI framework, such as its drawing to text: the editor's installation has them, and they run on the above. */
modules.addProvider((request) => {
	if (!/^react(-dom)?\//.test(request)) {
		return undefined;
	}
	// The builds for servers want a server; beside them lie those for pages.
	const file = request.replace(/^react-dom\/(server|static)$/, "$&.browser");
	return modules.require(modules.resolve(file, getApplicationFolder("korvale-packages")));
});
