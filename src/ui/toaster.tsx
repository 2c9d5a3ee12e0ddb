import { CircleAlert, CircleCheck, Info, TriangleAlert } from "lucide-react";
import { Toaster as Notices, type ToasterProps, toast, useSonner } from "sonner";
import { SpinnerUIComponent } from "./spinner.tsx";

export { toast };

/** Milliseconds, long enough for slow readers. Set for the whole library, because many callers use it without this file. */
const minErrorTime = 10_000;
const showError = toast.error;
toast.error = (message, options) => showError(message, { ...options, duration: Math.max(options?.duration ?? 0, minErrorTime) });

// A notice appears a moment after the call. If it were dismissed before, because its work failed at once, it would stay for good.
const dismiss = toast.dismiss;
toast.dismiss = (id) => {
	setTimeout(() => dismiss(id));
	return id!; // as the library itself does
};

const icons = {
	info: <Info className="size-4 text-ring" />,
	success: <CircleCheck className="size-4 text-success" />,
	warning: <TriangleAlert className="size-4 text-warning" />,
	error: <CircleAlert className="size-4 text-destructive" />,
	loading: <SpinnerUIComponent width={16} color="var(--ring)" secondaryColor="var(--input)" />,
};

/** Shows notices. Rendered once on each page. To show a notice, call `toast`. */
export function Toaster(props: ToasterProps) {
	const { toasts } = useSonner();
	// The newest comes first. Otherwise, new notices would cover an error.
	const covering = toasts.findLastIndex(({ type }) => type === "error");
	return (
		<Notices
			expand={covering > 0}
			visibleToasts={Math.max(3, covering + 1)}
			style={{ zIndex: 60 }}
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
