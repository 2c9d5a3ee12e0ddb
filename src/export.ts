/*
 * What plug-ins and scripts get when they ask for "korvale-editor": the very objects that the editor runs on, each read
 * from the module that owns it. A name that is added here stays.
 */

export * from "./editor/edits/apply-material.ts";
export * from "./editor/edits/apply-texture.tsx";
export { assetEditors } from "./editor/layout/assets-browser/asset-editors.ts";
export { EditorAssetsBrowser } from "./editor/layout/assets-browser/assets-browser.tsx";
export { AssetsBrowserItem } from "./editor/layout/assets-browser/item.tsx";
export { openEnvViewer, openMaterialViewer, openModelViewer } from "./editor/layout/assets-browser/viewers/open.ts";
export { EditorConsole } from "./editor/layout/console/console.tsx";
export { EditorGraph } from "./editor/layout/graph/graph.tsx";
export { EditorInspector } from "./editor/layout/inspector/inspector.tsx";
export { EditorPreview } from "./editor/layout/preview/preview.tsx";
export { EditorTerminal } from "./editor/layout/terminal/terminal.tsx";
export { EditorToolbar } from "./editor/layout/toolbar/toolbar.tsx";
export { EditorLayout } from "./editor/layout.tsx";
export { createEditor, Editor } from "./editor/main.tsx";

export * from "./loader/embedded-textures.ts";
export * from "./loader/import.ts";
export * from "./loader/thumbnails/thumbnails.ts";
export * from "./project/compressed-textures.ts";
export { extractNodeMaterialTextures } from "./project/export/extract-textures.ts";
export * from "./project/load/material-asset.ts";
export * from "./tools/animation/tween.ts";
export * from "./tools/animation/tween-registry.ts";
export * from "./tools/assets/extensions.ts";
export * from "./tools/dialog.ts";
export * from "./tools/fs.ts";
export * from "./tools/guards/material.ts";
export * from "./tools/guards/math.ts";
export * from "./tools/guards/nodes.ts";
export * from "./tools/guards/particles.ts";
export * from "./tools/guards/scene.ts";
export * from "./tools/guards/shadows.ts";
export * from "./tools/guards/sound.ts";
export * from "./tools/guards/texture.ts";
export * from "./tools/light/shadows.ts";
export * from "./tools/material/block-ids.ts";
export * from "./tools/material/compile.ts";
export * from "./tools/material/lights.ts";
export * from "./tools/maths/power-of-two.ts";
export * from "./tools/maths/projection.ts";
export * from "./tools/mesh/collision.ts";
export { tryConvertSceneFile } from "./tools/model-converter/remote.ts";
export * from "./tools/node/imported.ts";
export * from "./tools/node/metadata.ts";
export * from "./tools/node-pty.ts";
export * from "./tools/observables.ts";
export * from "./tools/os.ts";
export * from "./tools/process.ts";
export * from "./tools/project-configuration.ts";
export * from "./tools/tools.ts";
export * from "./tools/undoredo.ts";

// Widgets, so that plug-ins look like the editor.
export * from "./ui/alert-dialog.tsx";
export * from "./ui/badge.tsx";
export * from "./ui/breadcrumb.tsx";
export * from "./ui/button.tsx";
export * from "./ui/checkbox.tsx";
export * from "./ui/color-picker.tsx";
export * from "./ui/command.tsx";
export * from "./ui/context-menu.tsx";
export * from "./ui/dialog.tsx";
export * from "./ui/dropdown-menu.tsx";
export * from "./ui/hover-card.tsx";
export { Input } from "./ui/input.tsx";
export * from "./ui/label.tsx";
export * from "./ui/menubar.tsx";
export * from "./ui/popover.tsx";
export * from "./ui/progress.tsx";
export * from "./ui/radio-group.tsx";
export * from "./ui/resizable.tsx";
export * from "./ui/select.tsx";
export * from "./ui/separator.tsx";
export * from "./ui/slider.tsx";
export { SpinnerUIComponent } from "./ui/spinner.tsx";
export * from "./ui/switch.tsx";
export * from "./ui/table.tsx";
export * from "./ui/tabs.tsx";
export * from "./ui/textarea.tsx";
export * from "./ui/toaster.tsx";
export * from "./ui/toggle.tsx";
export * from "./ui/toggle-group.tsx";
export * from "./ui/toolbar-radio-group.tsx";
export * from "./ui/tooltip.tsx";
