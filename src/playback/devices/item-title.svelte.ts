import { createLibraryApi } from '#library/api/library.ts'

/** The name of an item that another device plays: empty until it is known. Call while a component is created. */
export function itemTitle(itemId: () => string | undefined): { readonly text: string } {
  const names = new Map<string, string>()
  let text = $state('')
  $effect(() => {
    const id = itemId()
    text = names.get(id ?? '') ?? ''
    if (!id || text) return
    let current = true
    createLibraryApi()
      .item(id)
      .then(
        ({ name }) => {
          names.set(id, name)
          if (current) text = name
        },
        () => {},
      )
    return () => {
      current = false
    }
  })
  return {
    get text() {
      return text
    },
  }
}
