/*
 * Keeps the named shares that an invitation can refer to by id. The handlers work on the one array
 * passed in: a new template is appended, an edited one is overwritten in place. Bodies go through
 * `read` first, so a stored template has a trimmed name and its own checked copy of the share.
 */
import { everythingShare } from '#social/shares.ts'
import type { TemplateExchanges } from '#social/sharing/exchanges.ts'
import type { SharingTemplate, TemplateBody } from '#social/sharing/records.ts'
import { checkName, insist } from '../../accounts/checks.ts'
import { randomId } from '../../accounts/secrets.ts'
import { absent, type Handlers } from '../../handlers.ts'
import { readShare } from './shares.ts'

const asking = { allowed: true, approval: 'manual' } as const

/**
 * The clone gives each call its own objects, so editing a template changes neither
 * `everythingShare` nor `asking`.
 */
export const seedTemplates = (): SharingTemplate[] =>
  structuredClone([
    {
      id: 'template-family',
      name: 'Family',
      share: {
        ...everythingShare,
        may_download_file: true,
        requests: { ...everythingShare.requests, films: asking, series: asking },
      },
    },
    {
      id: 'template-classics',
      name: 'Только классика',
      share: { ...everythingShare, all_libraries: false, libraries: ['classics'], may_download: false, rating_cap: 12 },
    },
  ])

function read({ name, share }: TemplateBody): TemplateBody {
  insist(checkName('/name', name, 80))
  // The prefix makes an error point into the body, as in `/share/rating_cap`.
  return { name: name.trim(), share: readShare(share, '/share') }
}

export const templateHandlers = (templates: SharingTemplate[]): Handlers<TemplateExchanges> => ({
  '/admin/sharing-templates': {
    get: () => ({ items: templates }),
    post({ body }) {
      const template = { id: randomId(), ...read(body) }
      templates.push(template)
      return template
    },
  },
  '/admin/sharing-templates/{template_id}': {
    // The template is looked up before the body is read, so an unknown id is answered first. A bad
    // body throws before `Object.assign` runs and leaves the template whole; the id survives
    // because `read` answers only name and share.
    put: ({ path, body }) => Object.assign(templates.find(({ id }) => id === path.template_id) ?? absent(), read(body)),
  },
})
