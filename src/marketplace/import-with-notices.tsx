import type { Editor } from "../editor/main.tsx";
import { reasonOf } from "../tools/reason.ts";
import { toast } from "../ui/toaster.tsx";
import { downloadAndImport, type ImportChoice } from "./import-asset.ts";
import { ImportProgress } from "./import-progress.tsx";
import { abortedMessage, type MarketplaceProvider } from "./provider.ts";
import type { MarketplaceAsset } from "./records.ts";

/** Imports an asset, and tells the user from the beginning to the end. Fails as the import does. */
export async function importWithNotices(
	editor: Editor,
	provider: MarketplaceProvider,
	asset: MarketplaceAsset,
	choice: ImportChoice,
): Promise<void> {
	const { id, name } = asset;
	const isFirst = !provider.downloads.has(id);
	if (isFirst) {
		toast(<ImportProgress asset={asset} provider={provider} />, { id, duration: Number.POSITIVE_INFINITY, dismissible: false });
	}
	// The notice of an import that runs already stays.
	const notice = isFirst ? { id } : {};
	try {
		await downloadAndImport(editor, provider, asset, choice);
		toast.success(`Successfully imported ${name}`, { ...notice, duration: 3000, dismissible: true });
		void editor.layout.assets.refresh();
	} catch (error) {
		const reason = reasonOf(error);
		if (reason === abortedMessage) {
			// Its button has dismissed the notice of the import, and another text in that one would go with it.
			toast.dismiss(id);
			toast.error(`Import of ${name} was cancelled and cleaned up.`, { duration: 3000 });
		} else {
			toast.error(`Failed to import ${name}: ${reason}`, { ...notice, duration: 5000, dismissible: true });
		}
		throw error;
	}
}
