/*
 * Shows one marketplace asset: its image, its buttons and its credits. When the asset has download
 * options, `Download` keeps the chosen quality and format and hands them to `onImport`; otherwise
 * `PageOnTheWeb` offers a link or a sign-in. No import runs here: `isImporting`, `folder` and the
 * details come from the parent, and the choice is the one state kept in these components. The
 * editor is used for two jumps, to the imported folder in the assets browser and to a search for
 * the author.
 */
import { system } from "desktop-shell/page";
import { FolderOpen } from "lucide-react";
import { type ReactNode, useState } from "react";
import type { Editor } from "../editor/main.tsx";
import { reasonOf } from "../tools/reason.ts";
import { Badge } from "../ui/badge.tsx";
import { Button } from "../ui/button.tsx";
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from "../ui/select.tsx";
import { SpinnerUIComponent } from "../ui/spinner.tsx";
import { toast } from "../ui/toaster.tsx";
import type { ImportChoice } from "./import-asset.ts";
import type { MarketplaceProvider } from "./provider.ts";
import type { MarketplaceAsset } from "./records.ts";
import { WebImage } from "./web-image.tsx";

/**
 * `AssetDetails` doesn't read these two: it collects them with a rest parameter and spreads them
 * into `Download`. A property added here therefore reaches `Download` without a change in between.
 */
interface ImportProps {
	isImporting: boolean;
	onImport(choice: ImportChoice): void;
}

interface DetailsProps extends ImportProps {
	editor: Editor;
	provider: MarketplaceProvider;
	details: MarketplaceAsset;
	/** The folder of an earlier import. */
	folder: string | null;
}

export function AssetDetails({ editor, provider, details, folder, ...importing }: DetailsProps) {
	// An asset without `downloadOptions` is treated like one with an empty record: both lead to
	// `PageOnTheWeb`.
	const { name, thumbnailUrl, downloadOptions = {} } = details;
	return (
		<article aria-label={name} className="flex flex-col gap-3 p-2">
			<h3 className="text-center text-lg font-semibold">{name}</h3>
			{thumbnailUrl && <WebImage url={thumbnailUrl} className="h-70 w-full shrink-0" />}
			<div className="flex flex-col gap-2 rounded-md border p-2">
				{Object.keys(downloadOptions).length > 0 ? (
					<Download options={downloadOptions} {...importing} />
				) : (
					<PageOnTheWeb provider={provider} details={details} />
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
			<Description details={details} onAuthor={(author) => editor.layout.marketplace?.setSearchQuery(author)} />
		</article>
	);
}

/** Begins with the first of all choices. */
function Download({ options, isImporting, onImport }: ImportProps & { options: NonNullable<MarketplaceAsset["downloadOptions"]> }) {
	const typesOf = (quality: string) => Object.keys(options[quality]!); // one of them, and each has a type
	// The initializer runs once per mount. `LoadedAsset` drops this component while it reloads the
	// details, so renewed options begin with their own first choice instead of a key they may no
	// longer have.
	const [choice, setChoice] = useState(() => {
		const [quality] = Object.keys(options) as [string];
		return { quality, type: typesOf(quality)[0]! };
	});
	const chooseQuality = (quality: string) => {
		// Keeps the format if the new quality has it, and otherwise takes the first one there.
		// With 1K as png and jpg, and 2K as jpg alone, going from 1K/png to 2K gives 2K/jpg. Both
		// values change in one state, so no render sees a format that its quality lacks.
		const types = typesOf(quality);
		setChoice({ quality, type: types.includes(choice.type) ? choice.type : types[0]! });
	};
	return (
		<>
			<Chooser label="Quality" value={choice.quality} keys={Object.keys(options)} disabled={isImporting} onChoose={chooseQuality} />
			<Chooser
				label="Format"
				value={choice.type}
				keys={typesOf(choice.quality)}
				disabled={isImporting}
				onChoose={(type) => setChoice({ ...choice, type })}
			/>
			{isImporting ? (
				<Button disabled>
					<SpinnerUIComponent width={16} /> Importing...
				</Button>
			) : (
				<div className="flex flex-wrap gap-2">
					<Button className="flex-1" onClick={() => onImport(choice)}>
						Import Asset
					</Button>
					{["hdr", "exr"].includes(choice.type) && (
						<Button className="flex-1" variant="secondary" onClick={() => onImport({ ...choice, asEnvironment: true })}>
							Import as Env
						</Button>
					)}
				</div>
			)}
		</>
	);
}

interface ChooserProps {
	label: string;
	value: string;
	/**
	 * The keys as they stand in the options. They are shown in capitals, but `onChoose` gets them
	 * unchanged, since they serve as keys again.
	 */
	keys: string[];
	disabled: boolean;
	onChoose(key: string): void;
}

const Chooser = ({ label, value, keys, disabled, onChoose }: ChooserProps) => (
	<div className="flex items-center justify-between gap-2">
		{label}
		<Select value={value} disabled={disabled} onValueChange={onChoose}>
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

/** Shown instead of a download: a link to the asset's page, or to the sign-in. */
function PageOnTheWeb({ provider, details: { marketplaceUrl, marketplaceActionLabel } }: Pick<DetailsProps, "provider" | "details">) {
	// Both buttons need `marketplaceUrl`; the sign-in also needs a provider that isn't
	// authenticated yet.
	return (
		<div className="flex flex-wrap gap-2">
			{marketplaceUrl && (
				<Button className="flex-1" onClick={() => system.openUrl(marketplaceUrl)}>
					{marketplaceActionLabel ?? "Open In Marketplace"}
				</Button>
			)}
			{marketplaceUrl && !provider.isAuthenticated && <SignInButton provider={provider}>Login to {provider.title}</SignInButton>}
		</div>
	);
}

/** Null for a service without a sign-in. */
export function SignInButton({ provider, children }: { provider: MarketplaceProvider; children: ReactNode }) {
	if (!provider.login) {
		return null;
	}
	// The check above doesn't narrow `login` inside this closure, hence the `!`. A failed sign-in
	// ends in a notice and not in an unhandled rejection.
	const signIn = () => provider.login!().catch((error) => toast.error("Signing in doesn't work", { description: reasonOf(error) }));
	return (
		<Button variant="secondary" className="flex-1" onClick={signIn}>
			{children}
		</Button>
	);
}

interface DescriptionProps {
	details: MarketplaceAsset;
	onAuthor(name: string): void;
}

/**
 * Each entry is left out when the asset has no value for it, so a sparse record gives a short list
 * and no empty headings.
 */
const Description = ({ details: { author, license, description, tags = [] }, onAuthor }: DescriptionProps) => (
	<dl className="flex select-text flex-col gap-2 [&_dt]:font-medium">
		{author && (
			<div>
				<dt>Author</dt>
				<dd>
					<Button asChild variant="link" className="px-0">
						{/* The text of a button can't be selected, and credits need it. */}
						<a
							href="#author"
							draggable={false}
							onClick={(event) => {
								// Without this, the click would follow the link and change the
								// page's address to `#author`.
								event.preventDefault();
								// Dragging over the name to select it ends with a click too. The
								// selection isn't collapsed then, and no search is started.
								if (getSelection()?.isCollapsed) {
									onAuthor(author);
								}
							}}
						>
							{author}
						</a>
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
);
