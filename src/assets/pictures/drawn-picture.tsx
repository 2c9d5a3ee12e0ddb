/*
 * Builds thumbnail components that ask for a picture of the asset, show a spinner meanwhile, and
 * fall back to the given icon.
 */
import { type ComponentType, useEffect, useState } from "react";
import { computeOrGetThumbnail, type ThumbnailOptions } from "../../loader/thumbnails/thumbnails.ts";
import { cn } from "../../ui/class-names.ts";
import { SpinnerUIComponent } from "../../ui/spinner.tsx";
import type { AssetProps } from "../kind.ts";

/** A picture of the asset itself; where it can't be drawn, the icon of its kind. */
export function drawnPicture(type: ThumbnailOptions["type"], Icon: ComponentType<AssetProps>): ComponentType<AssetProps> {
	return function DrawnPicture(asset: AssetProps) {
		const { editor, path } = asset;
		// Undefined means that the picture is still awaited, null that there is none; only the
		// latter brings up the icon.
		const [picture, setPicture] = useState<string | null>();
		useEffect(() => {
			const leaving = new AbortController();
			const { signal } = leaving;
			computeOrGetThumbnail(editor, { type, absolutePath: path, signal }).then(
				(drawn) => signal.aborted || setPicture(drawn),
				() => signal.aborted || setPicture(null),
			);
			// Runs on unmounting and before another path is drawn, so a late result for the former
			// path can't replace the current picture.
			return () => leaving.abort();
		}, [editor, path]);
		if (picture) {
			const ring = "rounded-lg outline-2 outline-blue-500 -outline-offset-2";
			return <img src={picture} alt="" draggable={false} className={cn("m-auto h-full", ring)} />;
		}
		return picture === undefined ? <SpinnerUIComponent width={50} wrapperClass="m-auto" /> : <Icon {...asset} />;
	};
}
