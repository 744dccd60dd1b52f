import { vitePreprocess } from '@sveltejs/vite-plugin-svelte'

// These say what they do in a word; their successors are not worth the longer markup yet.
const ACCEPTED = ['class_directive_deprecated', 'action_deprecated', 'const_tag_deprecated']

export default {
  preprocess: vitePreprocess(),
  compilerOptions: { runes: true, warningFilter: (warning) => !ACCEPTED.includes(warning.code) },
}
