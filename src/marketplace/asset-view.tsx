import { files } from "desktop-shell/page";
import { useEffect, useRef, useState } from "react";
import type { Editor } from "../editor/main.tsx";
import { reasonOf } from "../tools/reason.ts";
import { Button } from "../ui/button.tsx";
import { SpinnerUIComponent } from "../ui/spinner.tsx";
import { AssetDetails } from "./asset-details.tsx";
import { describeFailure } from "./describe-failure.ts";
import { getAssetDir } from "./download-root.ts";
import type { ImportChoice } from "./import-asset.ts";
import { importWithNotices } from "./import-with-notices.tsx";
import { abortedMessage, type MarketplaceProvider } from "./provider.ts";
import type { MarketplaceAsset } from "./records.ts";

/** What the panel passes to the inspector when a row is clicked. */
export class MarketplaceAssetInspectorObject {
	readonly isMarketplaceAssetInspectorObject = true;

	constructor(
		readonly asset: MarketplaceAsset,
		readonly provider: MarketplaceProvider,
	) {}
}

interface ViewProps {
	editor: Editor;
	object: MarketplaceAssetInspectorObject;
}

/** All details of one asset. For another asset the component starts again, so that no late answer is shown. */
export const MarketplaceAssetView = ({ editor, object }: ViewProps) => (
	<LoadedAsset key={`${object.provider.id} ${object.asset.id}`} editor={editor} object={object} />
);

/** An import continues while the details are reloaded, so its state is kept here and not in the details. */
function LoadedAsset({ editor, object: { asset, provider } }: ViewProps) {
	/** Both are null while the details are loading. */
	const [{ details, failure }, setAnswer] = useState<{ details?: MarketplaceAsset; failure?: string }>({});
	const [isImporting, setImporting] = useState(false);
	const [folder, setFolder] = useState<string | null>(null);
	const request = useRef(0);
	const { console: panel } = editor.layout;

	const load = async () => {
		const own = ++request.current;
		setAnswer({});
		try {
			const details = await provider.getAssetDetails(asset.id);
			if (own === request.current) {
				setAnswer({ details });
				if (details.problem) {
					panel.error(details.problem);
				}
			}
		} catch (error) {
			if (own === request.current) {
				const failure = `Failed to fetch asset details: ${reasonOf(error)}`;
				panel.error(failure);
				setAnswer({ failure: describeFailure(provider, error, failure) });
			}
		}
	};

	const findFolder = async () => {
		const { projectPath } = editor.state;
		const folder = getAssetDir(provider, asset.id, projectPath ?? "");
		setFolder(projectPath && (await files.exists(folder)) ? folder : null);
	};

	// biome-ignore lint/correctness/useExhaustiveDependencies: another asset makes another component
	useEffect(() => {
		void load();
		void findFolder();
		// After a sign-in, the service returns more details.
		const end = provider.onSettingsChanged(() => void load());
		return () => {
			request.current++;
			end();
		};
	}, []);

	const startImport = async (details: MarketplaceAsset, choice: ImportChoice) => {
		setImporting(true);
		try {
			await importWithNotices(editor, provider, details, choice);
			panel.log(`Imported ${details.name} from ${provider.title}`);
		} catch (error) {
			if (reasonOf(error) !== abortedMessage) {
				panel.error(`Import failed: ${reasonOf(error)}`);
			}
		} finally {
			setImporting(false);
			await findFolder();
		}
	};

	if (details) {
		return (
			<AssetDetails
				editor={editor}
				provider={provider}
				details={details}
				folder={folder}
				isImporting={isImporting}
				onImport={(choice) => startImport(details, choice)}
			/>
		);
	}
	return (
		<div className="grid place-content-center justify-items-center gap-2 whitespace-normal p-8 text-center">
			{failure ? (
				<>
					<p role="alert" className="text-danger">
						{failure}
					</p>
					<Button variant="secondary" onClick={load}>
						Try again
					</Button>
				</>
			) : (
				<SpinnerUIComponent width={32} />
			)}
		</div>
	);
}
