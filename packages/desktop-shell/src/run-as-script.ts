/**
 * When this variable is "1", programs that are built on some other shells run a plain script. The program of this shell is
 * Node.js, which does that anyway. The variable is still set for scripts, and removed from the environment of all other programs.
 */
export const runAsScriptSwitch = "KORVALE_RUN_AS_SCRIPT";
