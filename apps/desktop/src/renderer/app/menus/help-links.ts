/*
 * Builds the help entries anew on each call from the configured site address, so a caller can test
 * the length to see whether help exists.
 */
import { appSettings } from '@orvik/shared/config/app-settings';
import { BookOpen, type LucideIcon } from 'lucide-react';
import type { PlainTextKey } from '../../ui/i18n.ts';

interface HelpLink {
  id: string;
  icon: LucideIcon;
  labelKey: PlainTextKey;
  url: string;
}

/** None without a web site of the product. */
export function getHelpLinks(): readonly HelpLink[] {
  const url = appSettings.officialSiteUrl;
  return url ? [{ id: 'docs', icon: BookOpen, labelKey: 'menu.helpAndDocs', url }] : [];
}
