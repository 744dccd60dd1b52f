/** The licence of the country data asks for a link wherever its results are shown. */
export const DBIP_SITE = 'https://db-ip.com'
