import { createElement } from "react";
import { toast } from "../../../../ui/toaster.tsx";
import { EditorAssetsBrowserRenameProgressComponent } from "../rename-progress.tsx";

/** Shows that references are being updated, for as long as it takes. */
export async function showProgress<T>(work: () => Promise<T>): Promise<T> {
	const notice = toast(createElement(EditorAssetsBrowserRenameProgressComponent), {
		duration: Number.POSITIVE_INFINITY,
		dismissible: false,
	});
	try {
		return await work();
	} finally {
		toast.dismiss(notice);
	}
}
