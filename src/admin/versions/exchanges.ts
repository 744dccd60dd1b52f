export interface VersionsExchanges {
  '/admin/versions/prepare': { post: { body: { item_id: string }; answer: undefined } }
}
