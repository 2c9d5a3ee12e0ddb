/*
 * Turns the registered asset kinds into the groups of the "Add" menu. Kinds whose home fits the
 * browsed folder contribute their creations, and each of these becomes a submenu or an entry that
 * makes the asset in that folder.
 */
import { listAssetNames } from "../../../assets/index.ts";
import { type AssetCreation, getKindOfName } from "../../../assets/kind.ts";
import type { MenuEntry } from "../../../ui/menu-groups.tsx";
import { tellFailure } from "../../tell-failure.ts";
import type { EditorAssetsBrowser } from "./assets-browser.tsx";

/** What the "Add" menu offers in the browsed folder. */
export function getAddGroups(browser: EditorAssetsBrowser): MenuEntry[][] {
	const { editor } = browser.props;
	const { browsedPath } = browser.state;
	const home = browser.isAssetsFolder() ? "assets" : browser.isSrcFolder() ? "src" : null;
	if (!browsedPath || !home) {
		return [];
	}
	const toMenu = (creation: AssetCreation): MenuEntry => {
		const { text, isDisabled = false } = creation;
		if ("entries" in creation) {
			return { text, groups: [creation.entries.map(toMenu)] };
		}
		const fail = (error: unknown) => tellFailure(editor, error, `"${text}" could not be added: `);
		// browsedPath was fixed when the menu was built, so browsing elsewhere later doesn't
		// redirect the creation.
		return { text, isDisabled, run: () => creation.make(editor, browsedPath).catch(fail) };
	};
	// Names without a kind drop out; a kind without a home counts as "assets".
	return listAssetNames()
		.flatMap((name) => getKindOfName(name) ?? [])
		.filter((kind) => (kind.home ?? "assets") === home && (!kind.isExperimental || editor.state.enableExperimentalFeatures))
		.flatMap(({ create = [] }) => create)
		.map((group) => group.map(toMenu));
}
