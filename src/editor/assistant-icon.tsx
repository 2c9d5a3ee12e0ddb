import "./assistant-icon.css";
import { Sparkles } from "lucide-react";
import { type CSSProperties, useId } from "react";
import type { WorkState } from "../tools/agents/agent.ts";
import { SpinnerUIComponent } from "../ui/spinner.tsx";

/** From the top to the bottom of the icon, and of the smoke. */
export const assistantIconColors = ["#d97757", "#f5b041", "#e8618c", "#9b6bf2", "#4f8ff7", "#3ec9a7"];

interface EditorAssistantIconProps {
	workState: WorkState;
	/** Pixels. */
	size: number;
	multicolor?: boolean;
}

export function EditorAssistantIcon({ workState, size, multicolor = false }: EditorAssistantIconProps) {
	const id = `editor-assistant-icon-${useId().replace(/[^\w-]/g, "")}`;
	if (workState === "working") {
		return (
			<SpinnerUIComponent
				width={size}
				color="currentColor"
				secondaryColor="color-mix(in srgb, currentColor 40%, transparent)"
				strokeWidth={3}
				ariaLabel="The AI assistant is working"
			/>
		);
	}
	const paint = { "--editor-assistant-icon-paint": `url(#${id})` } as CSSProperties; // React's types know no properties of our own
	return (
		<span className="relative inline-flex" style={{ width: size, height: size, ...(multicolor && paint) }}>
			{/* Each has its own: one in a hidden panel isn't drawn, and nobody can borrow it. */}
			{multicolor && (
				<svg width="0" height="0" className="absolute" aria-hidden="true">
					<linearGradient id={id} x1="0" y1="0" x2="24" y2="24" gradientUnits="userSpaceOnUse">
						{assistantIconColors.map((color, index) => (
							<stop key={color} offset={index / 5} stopColor={color} />
						))}
					</linearGradient>
				</svg>
			)}
			<Sparkles aria-hidden style={{ width: size, height: size }} className={multicolor ? "editor-assistant-icon-multicolor" : undefined} />
			{workState === "waiting" && (
				<span
					role="img"
					aria-label="The AI assistant needs your input"
					className="absolute -top-0.5 -right-0.5 size-2 rounded-full bg-orange"
				/>
			)}
		</span>
	);
}
