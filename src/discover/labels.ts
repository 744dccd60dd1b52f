export const videoTypeKeys: ReadonlyMap<string, string> = new Map(
  ['trailer', 'teaser', 'featurette', 'clip', 'behind_the_scenes', 'other'].map((type) => [
    type,
    `discover.video.${type}`,
  ]),
)

/** Other jobs are shown as the catalogue spells them. */
export const jobKeys: ReadonlyMap<string, string> = new Map(
  ['Creator', 'Director', 'Screenplay', 'Writer', 'Novel'].map((job) => [job, `discover.job.${job.toLowerCase()}`]),
)
