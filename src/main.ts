import './features.ts'
import { start } from './core/app/start.ts'

void start()
