/** Where films and series of the catalogue come from. */
export const TMDB_SITE = 'https://www.themoviedb.org/'
