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
import { enginePackages } from "./engine-packages.ts";

// Plug-ins, games and agents' scripts run in this page. When they import these modules, they get the instances that the editor
// itself uses, never copies from the project's folder. Import this file for its side effects before the editor starts.

/** Any path inside these packages returns the whole package. */
const packages = new Map<string, object>([
	["korvale-editor", surface],
	...Object.entries(enginePackages).map(([path, exports]) => [path.split("/").at(-3)!, exports] as const),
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

/** Other paths inside React, such as its server renderer: they are loaded from the editor's installation, and use the instances above. */
modules.addProvider((request) => {
	if (!/^react(-dom)?\//.test(request)) {
		return undefined;
	}
	// Server builds need a server; the builds for pages are beside them.
	const file = request.replace(/^react-dom\/(server|static)$/, "$&.browser");
	return modules.require(modules.resolve(file, getApplicationFolder("korvale-packages")));
});
