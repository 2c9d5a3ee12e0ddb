import type { PropsWithChildren } from "react";
import { toast } from "../../../ui/toaster.tsx";
import { useKeyboardScope } from "../../keyboard-scope.ts";
import { tellFailure } from "../../tell-failure.ts";
import type { EditorAssetsBrowser } from "./assets-browser.tsx";
import { refuseStepOfFileWork } from "./work/file-work.ts";
import { pasteFiles } from "./work/paste.ts";

/** While the focus is in this panel, copy, paste and select-all apply to files, whether by key or by the window's menu. */
export function FileKeys({ browser, children }: PropsWithChildren<{ browser: EditorAssetsBrowser }>) {
	const root = useKeyboardScope({
		copy: () => browser.copySelectedFiles(),
		cut: () => void toast.info("To move files, drag them onto a folder."),
		selectAll: () => browser.selectAll(),
		refuseStep: (direction) => refuseStepOfFileWork(browser, direction),
		paste: () => pasteFiles(browser).catch((error) => tellFailure(browser.props.editor, error)),
	});
	return (
		<div ref={root} className="contents">
			{children}
		</div>
	);
}
