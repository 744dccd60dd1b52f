const videoTypes = ['trailer', 'teaser', 'featurette', 'clip', 'behind_the_scenes', 'other']

/** The text of a video's type; one the client does not know is a plain video. */
export const videoTypeKey = (type: string): string => `discover.video.${videoTypes.includes(type) ? type : 'other'}`

const jobs = ['Creator', 'Director', 'Screenplay', 'Writer', 'Novel']

/** The text of a crew job; other jobs are shown as the catalogue spells them. */
export const jobKey = (job: string): string | undefined =>
  jobs.includes(job) ? `discover.job.${job.toLowerCase()}` : undefined
