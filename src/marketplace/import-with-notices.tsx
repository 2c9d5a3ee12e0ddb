import type { Editor } from "../editor/main.tsx";
import { reasonOf } from "../tools/reason.ts";
import { toast } from "../ui/toaster.tsx";
import { describeFailure } from "./describe-failure.ts";
import { downloadAndImport, type ImportChoice } from "./import-asset.ts";
import { ImportProgress } from "./import-progress.tsx";
import { abortedMessage, type MarketplaceProvider } from "./provider.ts";
import type { MarketplaceAsset } from "./records.ts";

/** Imports an asset, and shows notices about its progress and result. Fails when the import fails. */
export async function importWithNotices(
	editor: Editor,
	provider: MarketplaceProvider,
	asset: MarketplaceAsset,
	choice: ImportChoice,
): Promise<void> {
	const { name } = asset;
	const notice = crypto.randomUUID();
	const showProgress = () =>
		toast(<ImportProgress asset={asset} provider={provider} notice={notice} />, {
			id: notice,
			duration: Number.POSITIVE_INFINITY,
			dismissible: false,
		});
	// The result is a new notice: if the user had just dismissed the previous one, an update of it would never be seen.
	try {
		await downloadAndImport(editor, provider, asset, choice, showProgress);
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
