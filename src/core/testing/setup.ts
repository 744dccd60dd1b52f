import { beforeEach } from 'vitest'
import '../ui/base.css'
import './leftovers.ts'
import { watchFocus } from '../ui/lost-focus.ts'
import { watchPresses } from '../ui/single-press.ts'
import { pressUnhurried } from './unhurried.ts'

pressUnhurried()
// As the application does at its start.
watchPresses()
watchFocus()

// The first press of a test is not the second half of one in the test before: another key came in between.
beforeEach(() => void dispatchEvent(new KeyboardEvent('keydown', { key: 'Shift' })))

const base = document.createElement('base')
base.href = '/'
document.head.append(base)

// The files that share a browser tab would inherit what the ones before them stored.
localStorage.clear()
sessionStorage.clear()

// Tests start from the English texts, whatever the machine speaks.
localStorage.setItem('orvan.locale', 'en')
