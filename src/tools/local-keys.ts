// Values of the local storage that stay on this computer when the user's settings come along to another one.

/** Tells apart the applications that use one scene. */
export const profileKey = "korvale-editor-profile";

/** Elsewhere, another project can lie in the same folder, such as on another USB stick. */
export const trustedKey = "korvale-editor-trusted-projects";
