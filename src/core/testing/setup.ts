import '../ui/base.css'

const base = document.createElement('base')
base.href = '/'
document.head.append(base)

// Tests start from the English texts, whatever the machine speaks.
localStorage.setItem('orvan.locale', 'en')
