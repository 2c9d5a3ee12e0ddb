import { modules } from "desktop-shell/page";
import * as korvale from "korvale";
import * as editorTools from "korvale-editor-tools";
import * as loaders from "korvale-loaders";
import React from "react";
import * as jsxDevRuntime from "react/jsx-dev-runtime";
import * as jsxRuntime from "react/jsx-runtime";
import ReactDOM from "react-dom";
import ReactDOMClient from "react-dom/client";
import * as resizablePanels from "react-resizable-panels";
import * as surface from "../export.ts";

// Plug-ins, played scripts and agents' scripts run in this page. What they ask for by these names is what the editor
// itself runs on, never a copy from the project's folder. Loaded for its effect, before the editor starts.

/** Any path inside these packages stands for the whole package. */
const packages: Record<string, object> = {
	"korvale-editor-tools": editorTools,
	"korvale-editor": surface,
	"korvale-loaders": loaders,
	korvale,
};

modules.provideFor((request) => {
	const name = request.split("/")[0]!;
	return Object.hasOwn(packages, name) ? packages[name] : undefined;
});

const exact: Record<string, unknown> = {
	react: React,
	"react/jsx-runtime": jsxRuntime,
	"react/jsx-dev-runtime": jsxDevRuntime,
	"react-dom": ReactDOM,
	"react-dom/client": ReactDOMClient,
	"react-resizable-panels": resizablePanels,
};

for (const [name, exports] of Object.entries(exact)) {
	modules.provide(name, exports);
}
