interface ProviderSettings {
  /** The text of the sign-in button. */
  display_name: string
  issuer_url: string
  client_id: string
  enabled: boolean
}

/** An OpenID Connect provider. Its secret never comes back. */
export interface OidcProviderConfig extends ProviderSettings {
  id: string
  client_secret_set: boolean
  scopes: string[]
  redirect_uri: string
}

export interface UpdateProviderBody extends ProviderSettings {
  /** Absent: the stored one stays. */
  client_secret?: string
  /** Absent: the server's defaults. */
  scopes?: string[]
}

export interface CreateProviderBody extends UpdateProviderBody {
  id: string
  client_secret: string
}
