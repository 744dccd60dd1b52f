import type { OrvanBoot } from '#core/app/boot-info.ts'

/** Until the light version is part of a build, this page says so and offers the way back. */
const TEXTS = {
  en: {
    title: 'The light version is not here yet',
    hint: 'Orvan chose its light version for this device, but this build does not have one.',
    reason: 'This browser is too old for the full version.',
    back: 'Switch to the full version',
  },
  ru: {
    title: 'Лёгкой версии пока нет',
    hint: 'Орван выбрал для этого устройства лёгкую версию, но в этой сборке её ещё нет.',
    reason: 'Для полной версии этот браузер слишком старый.',
    back: 'Перейти на полную версию',
  },
}

function locale(): 'en' | 'ru' {
  let wanted = navigator.languages ?? [navigator.language]
  try {
    const chosen = localStorage.getItem('orvan.locale')
    if (chosen) wanted = [chosen]
  } catch {
    // The browser's languages decide.
  }
  const known = wanted.map((tag) => tag.slice(0, 2).toLowerCase()).filter((tag) => tag === 'en' || tag === 'ru')
  return known[0] === 'en' ? 'en' : 'ru'
}

function add(parent: Element, name: string, text: string): HTMLElement {
  const element = document.createElement(name)
  element.textContent = text
  parent.appendChild(element)
  return element
}

const boot = (window as { OrvanBoot?: OrvanBoot }).OrvanBoot
const texts = TEXTS[locale()]
document.documentElement.lang = locale()

const app = document.getElementById('app')
if (app) {
  const main = add(app, 'main', '')
  add(main, 'h1', texts.title)
  add(main, 'p', texts.hint)
  if (boot?.modernOk) {
    const back = add(main, 'button', texts.back)
    back.onclick = () => {
      boot.setOverride('off')
      // An address that still asks for the light version would win again.
      history.replaceState(null, '', location.href.replace(/([?&])lite=[^&#]*&?/, '$1'))
      location.reload()
    }
    back.focus()
  } else {
    add(main, 'p', texts.reason)
  }
}
