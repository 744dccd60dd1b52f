/** The client identity, `web/<version>+<build>`; written in by the build. */
declare const __CLIENT__: string
