/*
 * Starts the application once the base styles and features are imported.
 */
import './core/ui/base.css'
import './features.ts'
import { start } from './core/boot/start.ts'

void start()
