/*
 * Hands out one shared Shiki highlighter with the wanted language and theme loaded, together with
 * the names to use for them. Both names are looked up in the bundled lists first, the language
 * after its alias is resolved, and what is not found falls back before anything is loaded.
 */
import { createHighlighterCore, type HighlighterCore } from 'shiki/core';
import { createJavaScriptRegexEngine } from 'shiki/engine/javascript';
import { bundledLanguages } from 'shiki/langs';
import { bundledThemes } from 'shiki/themes';
import { LANGUAGE_ALIASES } from './languages.ts';

let highlighter: Promise<HighlighterCore> | undefined;

export interface LoadedHighlighter {
  highlighter: HighlighterCore;
  /** "text" when the highlighter does not know the wanted one. */
  language: string;
  theme: string;
}

/** Loads what is missing. */
export async function loadHighlighter(language: string, theme: string, isDark: boolean): Promise<LoadedHighlighter> {
  // The promise is kept, not the result, so calls that overlap at the start share one highlighter.
  highlighter ??= createHighlighterCore({ engine: createJavaScriptRegexEngine({ forgiving: true }) });
  const loaded = await highlighter;
  const name = language.toLowerCase();
  // Looks at own keys only: a fence named "constructor" must not find what objects inherit.
  const aliased = Object.hasOwn(LANGUAGE_ALIASES, name) ? LANGUAGE_ALIASES[name] : name;
  const [, loadLanguage] = Object.entries(bundledLanguages).find(([known]) => known === aliased) ?? [];
  const [
    knownTheme = isDark ? 'github-dark' : 'github-light',
    loadTheme = bundledThemes[isDark ? 'github-dark' : 'github-light'],
  ] = Object.entries(bundledThemes).find(([known]) => known === theme) ?? [];
  await Promise.all([loadLanguage && loaded.loadLanguage(loadLanguage), loaded.loadTheme(loadTheme)]);
  return { highlighter: loaded, language: loadLanguage && aliased ? aliased : 'text', theme: knownTheme };
}
