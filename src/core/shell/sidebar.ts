/** Holds "collapsed" or "expanded". */
export const SIDEBAR_KEY = 'orvan.sidebar'
