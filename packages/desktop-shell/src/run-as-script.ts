/**
 * Of programs built on a shell this variable, set to "1", makes them run a plain script. This shell's program is Node.js, which
 * does that anyway. Whoever starts it for a script sets the variable all the same, and nobody else inherits it.
 */
export const runAsScriptSwitch = "KORVALE_RUN_AS_SCRIPT";
