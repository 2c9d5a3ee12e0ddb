/*
 * Listens to its provider and shows the latest progress of one import. While `extraStatus` is
 * empty, there are amounts, a bar and a button to abort; as soon as a later stage sets it, its
 * text takes their place and the import can't be aborted from here.
 */
import { X } from "lucide-react";
import { useEffect, useState } from "react";
import { Button } from "../ui/button.tsx";
import { Progress } from "../ui/progress.tsx";
import { SpinnerUIComponent } from "../ui/spinner.tsx";
import { toast } from "../ui/toaster.tsx";
import { describeBytes } from "./amounts.ts";
import type { MarketplaceProvider } from "./provider.ts";
import type { MarketplaceAsset, MarketplaceDownloadProgress } from "./records.ts";

/** The content of the notice that is shown during an import. */
export function ImportProgress({ asset, provider, notice }: { asset: MarketplaceAsset; provider: MarketplaceProvider; notice: string }) {
	const [{ progress = 0, speed = 0, loaded = 0, total = 0, extraStatus = "" }, setProgress] = useState<MarketplaceDownloadProgress>({});
	// The provider reports all of its downloads, so those of other assets are skipped. The
	// returned function ends the listening when the notice goes away.
	useEffect(() => provider.registerDownloadListener((id, progress) => id === asset.id && setProgress(progress)), [asset, provider]);
	return (
		<div className="flex w-full items-center gap-3">
			<SpinnerUIComponent width={16} />
			<div className="flex min-w-0 flex-1 flex-col gap-1">
				<div className="flex items-center justify-between gap-2">
					<span className="truncate font-medium">{asset.name}</span>
					{extraStatus === "" && (
						<Button
							variant="ghost"
							size="icon-sm"
							title="Abort"
							onClick={() => {
								// The notice isn't dismissible by the user, so the button closes
								// it. The outcome arrives as a notice of its own.
								provider.abortDownload(asset.id);
								toast.dismiss(notice);
							}}
						>
							<X />
						</Button>
					)}
				</div>
				<span className="text-muted-foreground">{extraStatus || "Importing Asset"}</span>
				{extraStatus === "" && (
					<>
						<span className="flex justify-between text-xs tabular-nums">
							<span>
								{describeBytes(loaded)} / {describeBytes(total)}
							</span>
							<span>{describeBytes(speed)}/s</span>
						</span>
						<Progress value={progress} />
					</>
				)}
			</div>
		</div>
	);
}
