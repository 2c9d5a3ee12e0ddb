import { CircleAlert, CircleCheck, Info, TriangleAlert } from "lucide-react";
import { Toaster as Notices, type ToasterProps } from "sonner";
import { SpinnerUIComponent } from "./spinner.tsx";

export { toast } from "sonner";

const icons = {
	info: <Info className="size-4 text-ring" />,
	success: <CircleCheck className="size-4 text-success" />,
	warning: <TriangleAlert className="size-4 text-warning" />,
	error: <CircleAlert className="size-4 text-destructive" />,
	loading: <SpinnerUIComponent width={16} color="var(--ring)" secondaryColor="var(--input)" />,
};

/** The place of short notices, once per page. Show one with `toast`. */
export function Toaster(props: ToasterProps) {
	return (
		<Notices
			icons={icons}
			position="bottom-right"
			gap={8}
			offset={{ bottom: 12, right: "calc(12px + var(--side-panel-width, 0px))" }}
			toastOptions={{
				classNames: {
					toast: "gap-2! rounded-lg! border-border! bg-popover! p-3! text-popover-foreground! shadow-layer! text-base! font-sans!",
					description: "text-muted-foreground!",
					actionButton: "bg-primary! text-primary-foreground! rounded-md! h-6!",
				},
			}}
			{...props}
		/>
	);
}
