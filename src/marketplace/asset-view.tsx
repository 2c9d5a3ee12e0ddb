import { files, system } from "desktop-shell/page";
import { FolderOpen } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import type { Editor } from "../editor/main.tsx";
import { reasonOf } from "../tools/reason.ts";
import { Badge } from "../ui/badge.tsx";
import { Button } from "../ui/button.tsx";
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from "../ui/select.tsx";
import { SpinnerUIComponent } from "../ui/spinner.tsx";
import { toast } from "../ui/toaster.tsx";
import { describeFailure } from "./describe-failure.ts";
import { getAssetDir } from "./download-root.ts";
import { importWithNotices } from "./import-with-notices.tsx";
import { abortedMessage, type MarketplaceProvider } from "./provider.ts";
import type { MarketplaceAsset } from "./records.ts";
import { WebPicture } from "./web-picture.tsx";

/** What the panel hands to the inspector: a row that was clicked. */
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

/** Everything of one asset. Another asset begins anew, so that no late answer shows. */
export const MarketplaceAssetView = ({ editor, object }: ViewProps) => (
	<AssetDetails key={`${object.provider.id} ${object.asset.id}`} editor={editor} object={object} />
);

function AssetDetails({ editor, object: { asset, provider } }: ViewProps) {
	const [details, setDetails] = useState<MarketplaceAsset | null>(null);
	const [isLoading, setLoading] = useState(true);
	const [failure, setFailure] = useState("");
	const [tries, setTries] = useState(1);
	const [choice, setChoice] = useState<{ quality: string; type: string } | null>(null);
	const [isImporting, setImporting] = useState(false);
	const [folder, setFolder] = useState<string | null>(null);
	const { console: panel } = editor.layout;
	const { projectPath } = editor.state;

	const findFolder = async () => {
		const folder = getAssetDir(provider, asset.id, projectPath ?? "");
		setFolder(projectPath && (await files.exists(folder)) ? folder : null);
	};

	// biome-ignore lint/correctness/useExhaustiveDependencies: another asset makes another component
	useEffect(() => {
		let turn = 0;
		const load = async () => {
			const own = ++turn;
			setLoading(true);
			setFailure("");
			try {
				const loaded = await provider.getAssetDetails(asset.id);
				if (own === turn) {
					const [[quality, types] = []] = Object.entries(loaded.downloadOptions ?? {});
					setDetails(loaded);
					setChoice(quality && types ? { quality, type: Object.keys(types)[0]! } : null);
					if (loaded.problem) {
						panel.error(loaded.problem);
					}
				}
			} catch (error) {
				if (own === turn) {
					const failure = `Failed to fetch asset details: ${reasonOf(error)}`;
					panel.error(failure);
					setFailure(describeFailure(provider, error, failure));
				}
			} finally {
				if (own === turn) {
					setLoading(false);
				}
			}
		};
		void load();
		void findFolder();
		// Signed in, the user sees more of it.
		const end = provider.onSettingsChanged(() => void load());
		return () => {
			turn = -1;
			end();
		};
	}, [tries]);

	if (isLoading || !details) {
		return (
			<div className="grid place-content-center justify-items-center gap-2 whitespace-normal p-8 text-center">
				{isLoading ? (
					<SpinnerUIComponent width={32} />
				) : (
					<>
						<p role="alert" className="text-danger">
							{failure}
						</p>
						<Button variant="secondary" onClick={() => setTries(tries + 1)}>
							Try again
						</Button>
					</>
				)}
			</div>
		);
	}
	const options = details.downloadOptions ?? {};
	const qualities = Object.keys(options);

	const startImport = async (asEnvironment: boolean) => {
		if (!choice) {
			toast.error("Please select a valid quality and format before importing.");
			return;
		}
		setImporting(true);
		try {
			await importWithNotices(editor, provider, details, { ...choice, asEnvironment });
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

	const chooser = (label: string, value: string | undefined, keys: string[], onChoose: (key: string) => void) => (
		<div className="flex items-center justify-between gap-2">
			{label}
			<Select value={value ?? ""} disabled={isImporting} onValueChange={onChoose}>
				<SelectTrigger aria-label={label} className="w-40">
					<SelectValue />
				</SelectTrigger>
				<SelectContent>
					{keys.map((key) => (
						<SelectItem key={key} value={key}>
							{key.toUpperCase()}
						</SelectItem>
					))}
				</SelectContent>
			</Select>
		</div>
	);
	const { author, license, description, tags = [], thumbnailUrl, marketplaceUrl, marketplaceActionLabel } = details;

	return (
		<article aria-label={details.name} className="flex flex-col gap-3 p-2">
			<h3 className="text-center text-lg font-semibold">{details.name}</h3>
			{thumbnailUrl && <WebPicture url={thumbnailUrl} className="h-70 w-full shrink-0" />}
			<div className="flex flex-col gap-2 rounded-md border p-2">
				{qualities.length > 0 ? (
					<>
						{chooser("Quality", choice?.quality, qualities, (quality) => {
							const types = Object.keys(options[quality]!); // one of them
							setChoice({ quality, type: choice && types.includes(choice.type) ? choice.type : types[0]! });
						})}
						{choice && chooser("Format", choice.type, Object.keys(options[choice.quality]!), (type) => setChoice({ ...choice, type }))}
						{isImporting ? (
							<Button disabled>
								<SpinnerUIComponent width={16} /> Importing...
							</Button>
						) : (
							<div className="flex flex-wrap gap-2">
								<Button className="flex-1" onClick={() => startImport(false)}>
									Import Asset
								</Button>
								{(choice?.type === "hdr" || choice?.type === "exr") && (
									<Button className="flex-1" variant="secondary" onClick={() => startImport(true)}>
										Import as Env
									</Button>
								)}
							</div>
						)}
					</>
				) : (
					<div className="flex flex-wrap gap-2">
						{marketplaceUrl && (
							<Button className="flex-1" onClick={() => system.openUrl(marketplaceUrl)}>
								{marketplaceActionLabel ?? "Open In Marketplace"}
							</Button>
						)}
						{marketplaceUrl && !provider.isAuthenticated && <SignInButton provider={provider}>Login to {provider.title}</SignInButton>}
					</div>
				)}
				{folder && (
					<Button
						variant="outline"
						onClick={() => {
							editor.layout.selectTab("assets-browser");
							void editor.layout.assets.setBrowsePath(folder);
						}}
					>
						<FolderOpen /> Open Folder
					</Button>
				)}
			</div>
			<dl className="flex flex-col gap-2 [&_dt]:font-medium">
				{author && (
					<div>
						<dt>Author</dt>
						<dd>
							<Button variant="link" className="px-0" onClick={() => editor.layout.marketplace?.setSearchQuery(author)}>
								{author}
							</Button>
						</dd>
					</div>
				)}
				{license && (
					<div>
						<dt>License</dt>
						<dd>
							<Badge>{license}</Badge>
						</dd>
					</div>
				)}
				{description && (
					<div>
						<dt>Description</dt>
						<dd className="whitespace-normal wrap-anywhere text-muted-foreground">{description}</dd>
					</div>
				)}
				{tags.length > 0 && (
					<div>
						<dt>Tags</dt>
						<dd className="flex flex-wrap gap-1">
							{tags.map((tag) => (
								<Badge key={tag}>{tag}</Badge>
							))}
						</dd>
					</div>
				)}
			</dl>
		</article>
	);
}

/** Nothing for a service that wants nobody to sign in. */
export function SignInButton({ provider, children }: { provider: MarketplaceProvider; children: ReactNode }) {
	if (!provider.login) {
		return null;
	}
	const signIn = () => provider.login!().catch((error) => toast.error("Signing in doesn't work", { description: reasonOf(error) }));
	return (
		<Button variant="secondary" className="flex-1" onClick={signIn}>
			{children}
		</Button>
	);
}
