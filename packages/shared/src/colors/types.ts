/** Colours of the active theme, in the order in which messages list them. */
export const SYSTEM_COLOR_NAMES = ['accent', 'info', 'success', 'destructive', 'foreground'] as const;

/**
 * Colour of a label, a status, a view or a source's brand: a theme colour, alone or with an opacity in percent
 * ("foreground/50"), or a CSS colour for the light theme and perhaps another for the dark one.
 */
export type EntityColor = string | { light: string; dark?: string | undefined };
