import { translate } from '#core/i18n/i18n.svelte.ts'

/** What the end of a grid of titles says. */
export const listEndTexts = () => ({
  loading: translate('browse.loading'),
  failed: translate('browse.error.more'),
  retry: translate('browse.retry'),
})
