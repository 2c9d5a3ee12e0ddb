/*
 * Draws the results of a search and the bar for paging below them, without any state of its own.
 * The grid decides between tiles, a message for an empty result and a spinner laid over either the
 * old tiles or an empty area. Clicks on tiles and on the paging buttons go to the callbacks of the
 * owner, whose new props then change what is shown.
 */
import { ImageOff, Store } from "lucide-react";
import type { MarketplaceAsset } from "../../../marketplace/records.ts";
import { WebImage } from "../../../marketplace/web-image.tsx";
import { Button } from "../../../ui/button.tsx";
import { cn } from "../../../ui/class-names.ts";
import { SpinnerUIComponent } from "../../../ui/spinner.tsx";

interface GridProps {
	assets: readonly MarketplaceAsset[];
	/**
	 * Also holds back the message for an empty result, so "Nothing found." doesn't appear before
	 * the answer is there.
	 */
	isLoading: boolean;
	/** Stands here only where no results are. */
	failure: string | null;
	/**
	 * Undefined matches no asset, so no tile is highlighted.
	 */
	selectedId: string | undefined;
	onSelect(asset: MarketplaceAsset): void;
}

/** While another page loads, the old one stays visible. */
export const MarketplaceGrid = ({ assets, isLoading, failure, selectedId, onSelect }: GridProps) => (
	<div className="relative min-h-0 flex-1">
		<div
			className="grid h-full grid-cols-[repeat(auto-fill,--spacing(32))] content-start justify-center gap-1 overflow-auto p-1"
			data-testid="marketplace-grid"
			aria-busy={isLoading}
		>
			{assets.map((asset) => (
				<MarketplaceItem key={asset.id} asset={asset} isSelected={asset.id === selectedId} onSelect={onSelect} />
			))}
		</div>
		{assets.length === 0 && !isLoading && (
			<p className="absolute inset-0 grid place-content-center justify-items-center gap-2 p-2 text-center text-muted-foreground">
				<Store className="size-8 opacity-40" />
				{failure === null ? (
					<span className="text-foreground">Nothing found.</span>
				) : (
					<span role="alert" className="text-danger">
						{failure}
					</span>
				)}
				Try searching for something (e.g., "wood", "stone").
			</p>
		)}
		{isLoading && (
			<div className="absolute inset-0 grid place-content-center bg-background/60">
				<SpinnerUIComponent width={32} />
			</div>
		)}
	</div>
);

interface ItemProps {
	asset: MarketplaceAsset;
	isSelected: boolean;
	onSelect(asset: MarketplaceAsset): void;
}

/**
 * The tooltip names the author, or repeats the name when the author is unknown. Without a
 * thumbnail an icon takes up the same flexible space, so the name stays at the bottom of the tile.
 */
const MarketplaceItem = ({ asset, isSelected, onSelect }: ItemProps) => (
	<button
		type="button"
		title={asset.author ?? asset.name}
		aria-pressed={isSelected}
		className={cn("flex size-32 flex-col items-center gap-1 rounded-md p-2 hover:bg-accent", isSelected && "bg-selected hover:bg-selected")}
		onClick={(event) => {
			// Keeps the click from also reaching handlers of the elements around the grid.
			event.stopPropagation();
			onSelect(asset);
		}}
	>
		{asset.thumbnailUrl ? (
			<WebImage url={asset.thumbnailUrl} className="w-full flex-1" />
		) : (
			<ImageOff aria-hidden className="size-8 flex-1 text-muted-foreground opacity-40" />
		)}
		<span className="w-full truncate text-center">{asset.name}</span>
	</button>
);

interface FooterProps {
	/**
	 * Results on this page, not in total. At 0 the whole footer is left out, and the paging
	 * buttons with it.
	 */
	count: number;
	/** The attribution that the service requires. */
	credit: string | null;
	page: number;
	/**
	 * Undefined shows as "Unknown", while a total of 0 would show as 0.
	 */
	totalCount: number | undefined;
	isLoading: boolean;
	hasNext: boolean;
	onPrevious(): void;
	onNext(): void;
}

/**
 * Both buttons are off while a page loads: the owner moves its page forward only when the answer
 * arrives, so a second click would ask for the same page again. On page 1 there is no earlier
 * token to go back to.
 */
export const MarketplaceFooter = ({ count, credit, page, totalCount, isLoading, hasNext, onPrevious, onNext }: FooterProps) =>
	count > 0 && (
		<footer className="flex shrink-0 flex-wrap items-center gap-x-2 border-t px-2 py-1 text-muted-foreground">
			<span>
				{count} results on page {page}
			</span>
			<span>|</span>
			<span>Total: {totalCount ?? "Unknown"}</span>
			{credit && (
				<>
					<span>|</span>
					<span>{credit}</span>
				</>
			)}
			<span className="ml-auto flex gap-1">
				<Button variant="secondary" size="sm" disabled={page === 1 || isLoading} onClick={onPrevious}>
					Previous
				</Button>
				<Button variant="secondary" size="sm" disabled={!hasNext || isLoading} onClick={onNext}>
					Next
				</Button>
			</span>
		</footer>
	);
