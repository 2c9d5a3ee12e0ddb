/*
 * Draws the bar above the assets grid: going back, refreshing, importing, searching, and a menu of
 * options. The browser object owns the state; the bar reads it while rendering and sends each
 * action back through the browser's methods. The one thing kept here is whether the options menu
 * is open.
 */
import { paths } from "desktop-shell/page";
import { ArrowLeft, ArrowRight, Import, RefreshCw, Settings2 } from "lucide-react";
import { useState } from "react";
import { checkProjectCachedCompressedTextures, processingCompressedTextures } from "../../../project/compressed-textures.ts";
import { Button } from "../../../ui/button.tsx";
import {
	DropdownMenu,
	DropdownMenuCheckboxItem,
	DropdownMenuContent,
	DropdownMenuItem,
	DropdownMenuSeparator,
	DropdownMenuTrigger,
} from "../../../ui/dropdown-menu.tsx";
import { PanelToolbar } from "../../../ui/panel-toolbar.tsx";
import { SearchField } from "../../../ui/search-field.tsx";
import { SpinnerUIComponent } from "../../../ui/spinner.tsx";
import type { EditorAssetsBrowser } from "./assets-browser.tsx";

export function AssetsToolbar({ browser }: { browser: EditorAssetsBrowser }) {
	const { browsedPath, gridSearch } = browser.state;
	// Going back ends at the project's folder: from its subfolder "assets" one step leads there,
	// and then the button is disabled. The same holds while no folder is browsed, since there is
	// no parent to work out.
	const isAtTop = !browsedPath || browsedPath === browser.projectFolder;
	// Back acts in two steps: pressing calls `readAhead` for the parent folder, and the click that
	// follows on release makes it the browsed one. Both derive the parent from the path of this
	// render.
	return (
		<PanelToolbar aria-label="Assets">
			<Button
				variant="ghost"
				size="icon"
				aria-label="Back"
				title="Go to previous directory"
				disabled={isAtTop}
				onPointerDown={() => browser.readAhead(paths.dirname(browsedPath!))}
				onClick={() => void browser.setBrowsePath(paths.dirname(browsedPath!))}
			>
				<ArrowLeft />
			</Button>
			<Button variant="ghost" size="icon" aria-label="Forward" disabled>
				<ArrowRight />
			</Button>
			<Button variant="ghost" size="icon" aria-label="Refresh" disabled={!browsedPath} onClick={() => browser.refreshAll()}>
				<RefreshCw />
			</Button>
			<Button variant="ghost" title="Import existing assets to current directory" onClick={() => void browser.importFiles()}>
				<Import /> Import
			</Button>
			<SearchField
				label="Search assets"
				placeholder="Search"
				className="ml-auto w-48"
				value={gridSearch}
				onChange={(search) => browser.search(search)}
			/>
			<Options browser={browser} />
		</PanelToolbar>
	);
}

function Options({ browser }: { browser: EditorAssetsBrowser }) {
	const { browsedPath, showGeneratedFiles } = browser.state;
	const { editor } = browser.props;
	// Held here so that the menu's content is built only while it is open.
	const [isOpen, setOpen] = useState(false);
	// `processingCompressedTextures` is a plain imported variable whose changes don't cause a
	// render. Opening the menu does, so the spinner and the disabled state show its value as of
	// then. The check also needs compressed textures to be enabled in the preview.
	return (
		<DropdownMenu open={isOpen} onOpenChange={setOpen}>
			<DropdownMenuTrigger asChild>
				<Button variant="ghost" size="icon" aria-label="Options" disabled={!browsedPath}>
					<Settings2 />
				</Button>
			</DropdownMenuTrigger>
			{isOpen && (
				<DropdownMenuContent align="end">
					<DropdownMenuCheckboxItem checked={showGeneratedFiles} onCheckedChange={() => browser.toggleGeneratedFiles()}>
						Show Generated Files
					</DropdownMenuCheckboxItem>
					<DropdownMenuSeparator />
					<DropdownMenuItem
						disabled={processingCompressedTextures || !editor.state.compressedTexturesEnabledInPreview}
						onClick={() => void checkProjectCachedCompressedTextures(editor)}
					>
						{processingCompressedTextures && <SpinnerUIComponent width={16} />}
						Check Compressed Textures
					</DropdownMenuItem>
				</DropdownMenuContent>
			)}
		</DropdownMenu>
	);
}
