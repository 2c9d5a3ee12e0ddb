import type { Editor } from "../editor/main.tsx";
import { reasonOf } from "../tools/reason.ts";
import { toast } from "../ui/toaster.tsx";
import { describeFailure } from "./describe-failure.ts";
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
	const notice = crypto.randomUUID();
	// The notice of an import that runs already stays.
	if (!provider.downloads.has(id)) {
		toast(<ImportProgress asset={asset} provider={provider} notice={notice} />, {
			id: notice,
			duration: Number.POSITIVE_INFINITY,
			dismissible: false,
		});
	}
	// Each outcome is a notice of its own: as an update of one that the user has just dismissed it would go with that, unread.
	try {
		await downloadAndImport(editor, provider, asset, choice);
		toast.success(`Successfully imported ${name}`, { duration: 3000 });
		void editor.layout.assets.refresh();
	} catch (error) {
		const reason = reasonOf(error);
		if (reason === abortedMessage) {
			toast.error(`Import of ${name} was cancelled and cleaned up.`, { duration: 3000 });
		} else {
			toast.error(`Failed to import ${name}: ${describeFailure(provider, error)}`, { duration: 5000 });
		}
		throw error;
	} finally {
		toast.dismiss(notice);
	}
}
