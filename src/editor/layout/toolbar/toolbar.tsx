import { application } from "desktop-shell/page";
import icon from "../../../../assets/icon.svg";
import { isDarwin } from "../../../tools/os.ts";
import { MenuBar } from "../../../ui/menu-bar.tsx";
import { ToolbarComponent } from "../../../ui/toolbar.tsx";
import type { Editor } from "../../main.tsx";
import { getMenus } from "./menus.ts";

/** The title bar, with the menus where the window shows no native ones. */
export function EditorToolbar({ editor }: { editor: Editor }) {
	if (isDarwin() && !application.env["DEBUG"]) {
		return <div className="h-10 w-full shrink-0 [-webkit-app-region:drag]" />;
	}
	return (
		<ToolbarComponent>
			<img src={icon} alt="" className="mx-2.5 w-6" draggable={false} />
			<MenuBar menus={getMenus(editor)} />
		</ToolbarComponent>
	);
}
